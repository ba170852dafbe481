import type { UserRef } from "../../contract/common";
import type { ServerStore } from "../../contract/stores";
import { benefitsInForce, ownUserId } from "../backend/account";
import { api } from "../backend/api";
import { remote } from "../backend/remote";
import { byId, onInside, pressWithKeys } from "../common/dom";
import { draw } from "../common/draw";
import { html, type MarkupValue } from "../common/markup";
import { statusMessage } from "../common/problem";
import { openDetail, openTask } from "../detail/detail-screen";
import { closeLayer, openLayer } from "../shell/layers";
import { drawsItself, redraw, redrawNow } from "../shell/redraw";
import { notify } from "../shell/toast";
import { avatarOf, memberBadge, shownPublicId } from "../tasks/publishers";
import { taskRow } from "../tasks/task-row";
import { rememberTasks } from "../tasks/tasks";

/** The store on the page, as the server last gave it, and who follows whom around it. */
let store: ServerStore | null = null;
let following: UserRef[] = [];
let fans: UserRef[] = [];
let tab: "tasks" | "following" | "fans" = "tasks";

export function startStore() {
  const visit = (userId?: string) => openStore(userId).catch((error) => notify(statusMessage(error)));
  onInside(byId("detail"), "click", "#detailAvatarButton", () => visit(openTask()?.publisherId));
  onInside(document.body, "click", "[data-open-publisher]", ({ dataset }) => visit(dataset.openPublisher));
  const body = byId("storeBody");
  drawsItself(byId("store"), drawStore);
  byId("storeBack").addEventListener("click", () => closeLayer(byId("store")));
  onInside(body, "click", "[data-store-tab]", ({ dataset }) => {
    tab = dataset.storeTab as typeof tab;
    redrawNow();
  });
  onInside(body, "click", ".task-row", ({ dataset }) => {
    openDetail(dataset.taskId ?? "", { source: "publisher_store" });
  });
  pressWithKeys(body);
}

export async function openStore(userId: string | undefined) {
  if (!userId) throw new Error("未找到真实发布者");
  await readStore(userId);
  tab = "tasks";
  openLayer(byId("store"));
  byId("storeBody").scrollTop = 0;
}

export const storeOwnerId = () => store?.user.id;

export async function readStore(userId: string) {
  const reply = await api("GET /users/:id/store", { id: userId });
  if (store?.user.id !== reply.store.user.id) following = fans = [];
  store = reply.store;
  rememberTasks(store.tasks);
  redraw();
  void readPeople(store.user.id);
}

/** The store stands without these two lists; they come when they come. */
async function readPeople(userId: string) {
  const lists = await Promise.all([
    api("GET /users/:id/following", { id: userId }),
    api("GET /users/:id/followers", { id: userId }),
  ]).catch(() => [{ items: [] }, { items: [] }]);
  if (store?.user.id !== userId) return;
  [following, fans] = lists.map(({ items }) => items) as [UserRef[], UserRef[]];
  redraw();
}

export const followed = remote(
  async () => (await api("GET /users/:id/following", { id: ownUserId() })).items,
  [],
);

export const isFollowed = (userId: string) => followed.value.some(({ id }) => id === userId);

function drawStore() {
  if (!store) return;
  const { user } = store;
  const isOwn = user.id === ownUserId();
  const page = byId("store");
  const title = `${user.displayName.trim() || "榕帆集用户"}的店铺`;
  page.classList.toggle("own-store", isOwn);
  page.ariaLabel = title;
  Object.assign(page.dataset, { own: String(isOwn), publisherId: user.id, realUserId: user.id });
  byId("storeTitle").textContent = title;
  draw(
    byId("storeBody"),
    html`${ownerCard(store, isOwn)}
<nav class="tabs" id="storeTabs" aria-label="店铺内容">
  ${tabButton("tasks", "任务")}
  ${tabButton("following", html`关注 <span id="storeFollowingTab">${store.followingCount}</span>`)}
  ${tabButton("fans", html`粉丝 <span id="storeFansTab">${store.followersCount}</span>`)}
</nav>
${tab === "tasks" ? taskList(store, isOwn) : people(tab)}`,
  );
}

function ownerCard({ user, tasks, followingCount, followersCount }: ServerStore, isOwn: boolean) {
  const isFollowing = isFollowed(user.id);
  const planId = isOwn ? benefitsInForce().planId : tasks[0]?.publisherBenefitPlanId;
  const completed = tasks.reduce((sum, task) => sum + task.completedCount, 0);
  return html`<section class="card stack">
  <header class="summary middle">
    <span class="avatar large"><img id="storeAvatar" src="${avatarOf(user)}" alt="">${memberBadge(planId ?? null, "storeMember")}</span>
    <div>
      <h2 id="storeName">${user.displayName || "榕帆集用户"}</h2>
      <small>ID：<span id="storeId">${shownPublicId(user)}</span></small>
      <small><span>关注 <b id="storeFollowing">${followingCount}</b></span>&emsp;<span>粉丝 <b id="storeFans">${followersCount}</b></span></small>
    </div>
    ${!isOwn && html`<button type="button" class="btn small ${isFollowing ? "followed" : "primary"}" id="storeFollow">${isFollowing ? "已关注" : "＋关注"}</button>`}
  </header>
  <div class="stats boxed">
    <span><b id="storePublished">${openTasks(tasks).length}</b><small>在线任务</small></span>
    <span><b id="storeOrders">${completed}</b><small>已完成</small></span>
    <span><b id="storeRating">${user.reputationScore}%</b><small>好评率</small></span>
  </div>
</section>`;
}

function tabButton(name: typeof tab, label: MarkupValue) {
  return html`<button type="button" class="${name === tab && "on"}" data-store-tab="${name}" aria-pressed="${name === tab}">${label}</button>`;
}

const openTasks = (tasks: ServerStore["tasks"]) => tasks.filter(({ availableSlots }) => availableSlots > 0);

function taskList({ tasks }: ServerStore, isOwn: boolean) {
  const shown = openTasks(tasks);
  return html`<header class="head">
  <h2 id="storeListTitle">${isOwn ? "我的在线任务" : "在线任务"}</h2>
  <small id="storeListHint">${isOwn ? "仅展示发布管理中“展示中”且有名额的任务" : "仅展示该发布者有名额且未暂停的任务"}</small>
</header>
<div class="card flush" id="storeTasks">${
    shown.length > 0
      ? shown.map(taskRow)
      : html`<p class="empty-tasks">${isOwn ? "你的店铺暂时没有在线任务" : "该发布者暂时没有在线任务"}</p>`
  }</div>`;
}

function people(list: "following" | "fans") {
  const [users, mark, none] =
    list === "following" ? [following, "已关注", "暂无关注"] : [fans, "粉丝", "暂无粉丝"];
  return html`<div class="card rows" id="storeSocialPanel">${
    users.length > 0
      ? users.map(
          (user) => html`<div class="row">
  <i class="avatar"><img src="${avatarOf(user)}" alt="" loading="lazy"></i>
  <span><b>${user.displayName || "榕帆集用户"}</b><small>ID ${shownPublicId(user)}</small></span>
  <i class="tag">${mark}</i>
</div>`,
        )
      : html`<p class="empty">${none}</p>`
  }</div>`;
}
