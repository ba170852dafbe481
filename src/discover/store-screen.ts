/*
 * Shows the store of a user: an owner card above three tabs with tasks, followed people and fans.
 * openStore makes a visit, which holds the chosen tab and the three paged lists, and ties it to a
 * view in visits; the handlers and the drawing find it again through shownVisit. The owner and the
 * counts come from the first page of tasks, so nothing of the store is drawn before that is read.
 * A press on a person opens a further store on top, with a visit of its own.
 */
import type { UserRef } from "../../contract/common";
import type { ServerStore } from "../../contract/stores";
import { benefitsInForce, ownUserId } from "../client/account";
import { api } from "../client/api";
import { paged } from "../client/paged";
import { refresh } from "../client/remote";
import { byId, onInside, pressWithKeys } from "../common/dom";
import { html, type MarkupValue } from "../common/markup";
import { openDetail } from "../detail/detail-screen";
import { openTask } from "../detail/open-task";
import { moreOf, readTogether, whenRead } from "../shell/lists";
import { drawsItself, redrawNow } from "../shell/redraw";
import { notify } from "../shell/toast";
import { pageOfViews, readOrTell, type View } from "../shell/views";
import { avatarOf, memberBadge, shownPublicId } from "../tasks/publishers";
import { taskRow } from "../tasks/task-row";
import { asLastRead, isOnOffer, readTasks } from "../tasks/tasks";
import { followed, isFollowed } from "./follows";

/** One store leads to the next by the people around it, and back leads through them again. */
const page = pageOfViews("store");

export function startStore() {
  // The detail screen names no person on its button, so the publisher comes from the task open
  // there.
  onInside(byId("detail"), "click", "#detailAvatarButton", () => openStore(openTask()?.publisherId));
  // Bound to the body, as these buttons appear on feed cards as well as in the lists of people
  // here.
  onInside(document.body, "click", "[data-open-publisher]", ({ dataset }) =>
    openStore(dataset.openPublisher),
  );
  page.start();
  drawsItself(byId("store"), nameOwner);
  const body = byId("storeBody");
  onInside(body, "click", "[data-store-tab]", ({ dataset }) => {
    const visit = shownVisit();
    if (!visit) return;
    visit.tab = dataset.storeTab as Tab;
    // Redrawn before the reading, so that the new tab shows as chosen at once and its list
    // follows.
    redrawNow();
    void readOrTell(visit[visit.tab]);
  });
  onInside(body, "click", ".task-row", ({ dataset }) => {
    openDetail(dataset.taskId ?? "", { source: "publisher_store" });
  });
  pressWithKeys(body);
}

/**
 * Every call makes a new visit, so a store opened again starts on its tasks tab with nothing read,
 * even if the same store lies further back.
 */
export function openStore(userId: string | undefined) {
  if (!userId) return notify("未找到真实发布者");
  const visit = newVisit(userId);
  const view: View = {
    kind: "store",
    id: userId,
    title: () => titleOf(visit),
    // The tasks are read whichever tab is open, since the owner card depends on them. The list of
    // the open tab is added unless it is the tasks themselves, which would otherwise be read
    // twice. The follows are there for the follow button.
    read: () => readTogether(followed, visit.tasks, ...(visit.tab === "tasks" ? [] : [visit[visit.tab]])),
    draw: () => whenRead(visit.tasks, () => storePage(visit)),
  };
  // Must come before the view opens, because shownVisit finds nothing for a view without an entry,
  // and the page would go without its name and data.
  visits.set(view, visit);
  page.open(view);
}

type Tab = "tasks" | "following" | "fans";
type Visit = ReturnType<typeof newVisit>;

function newVisit(id: string) {
  return {
    id,
    tab: "tasks" as Tab,
    tasks: paged(async ({ before }) => {
      // With a page of two tasks on offer and one that is not, nextBefore becomes null and no
      // further page is asked for. A page of tasks all on offer keeps the server's own nextBefore.
      const request = api("GET /users/:id/store", { id, query: { before } });
      const { store, nextBefore } = await readTasks(request, ({ store }) => store.tasks);
      // Only tasks on offer are shown, and these come first: a page that holds another one is the last.
      return { store, items: store.tasks, nextBefore: store.tasks.every(isOnOffer) ? nextBefore : null };
    }),
    following: paged(async () => ({ ...(await api("GET /users/:id/following", { id })), nextBefore: null })),
    fans: paged(({ before }) => api("GET /users/:id/followers", { id, query: { before } })),
  };
}

/**
 * Keyed weakly, so a visit can go once nothing else holds its view, and nothing has to be removed
 * by hand.
 */
const visits = new WeakMap<View, Visit>();

function shownVisit() {
  const view = page.shown();
  return view && visits.get(view);
}

/**
 * Undefined when no store is open or its first page has not come yet, and callers must expect
 * that.
 */
export const storeOwner = () => shownVisit()?.tasks.first?.store.user;

/** Never fails. */
export const readStore = () => refresh(page.shown() ?? {});

/**
 * A name of blanks alone counts as none. Until the owner is known, the title is a general one.
 */
function titleOf({ tasks }: Visit): string {
  const owner = tasks.first?.store.user;
  return owner ? `${owner.displayName.trim() || "榕帆集用户"}的店铺` : "发布者店铺";
}

/**
 * Puts on the fixed store element what the drawn body does not cover: the class for one's own
 * store, the label and the ids. It runs at each redraw, so these follow the visit on show. Dataset
 * values are text, hence "true" or "false" for own.
 */
function nameOwner() {
  const visit = shownVisit();
  if (!visit) return;
  const isOwn = visit.id === ownUserId();
  const element = byId("store");
  element.classList.toggle("own-store", isOwn);
  element.ariaLabel = titleOf(visit);
  Object.assign(element.dataset, { own: String(isOwn), publisherId: visit.id, realUserId: visit.id });
}

function storePage(visit: Visit) {
  const { tab } = visit;
  const store = visit.tasks.first?.store;
  if (!store) return html``;
  const isOwn = visit.id === ownUserId();
  const tabButton = (name: Tab, label: MarkupValue) =>
    html`<button type="button" class="${name === tab && "on"}" data-store-tab="${name}" aria-pressed="${String(name === tab)}">${label}</button>`;
  // The tasks need no whenRead of their own, as the view's draw has already waited for them. The
  // other two lists do, since they are first read when their tab is chosen.
  return html`${ownerCard(store, isOwn)}
<nav class="tabs" id="storeTabs" aria-label="店铺内容">
  ${tabButton("tasks", "任务")}
  ${tabButton("following", html`关注 <span id="storeFollowingTab">${store.followingCount}</span>`)}
  ${tabButton("fans", html`粉丝 <span id="storeFansTab">${store.followersCount}</span>`)}
</nav>
${tab === "tasks" ? taskList(visit.tasks.items, isOwn) : whenRead(visit[tab], () => people(visit[tab].items, tab))}
${moreOf(visit[tab])}`;
}

function ownerCard(store: ServerStore, isOwn: boolean) {
  const { user, tasks, followingCount, followersCount, openTaskCount, completedCount } = store;
  const isFollowing = isFollowed(user.id);
  // The user's own plan comes from the account. For others it is taken from their first task, so a
  // store without tasks shows no plan even if its owner has one.
  const planId = isOwn ? benefitsInForce().planId : tasks[0]?.publisherBenefitPlanId;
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
    <span><b id="storePublished">${openTaskCount}</b><small>在线任务</small></span>
    <span><b id="storeOrders">${completedCount}</b><small>已完成</small></span>
    <span><b id="storeRating">${user.reputationScore}%</b><small>好评率</small></span>
  </div>
</section>`;
}

function taskList(tasks: ServerStore["tasks"], isOwn: boolean) {
  // The page may have been read a while ago. Each task passes through asLastRead before the
  // filter, so that isOnOffer judges what is known of it now and a task no longer on offer drops
  // out.
  const shown = tasks.map(asLastRead).filter(isOnOffer);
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

/**
 * One list serves both tabs: the name picks the tag on the rows and the text for an empty list.
 * The rows carry data-open-publisher, which the listener on the body turns into the next store.
 */
function people(users: UserRef[], list: "following" | "fans") {
  const [mark, none] = list === "following" ? ["已关注", "暂无关注"] : ["粉丝", "暂无粉丝"];
  return html`<div class="card rows" id="storeSocialPanel">${
    users.length > 0
      ? users.map(
          (user) => html`<button type="button" class="row" data-open-publisher="${user.id}">
  <i class="avatar"><img src="${avatarOf(user)}" alt="" loading="lazy"></i>
  <span><b>${user.displayName || "榕帆集用户"}</b><small>ID ${shownPublicId(user)}</small></span>
  <i class="tag">${mark}</i>
</button>`,
        )
      : html`<p class="empty">${none}</p>`
  }</div>`;
}
