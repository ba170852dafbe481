/*
 * Draws the account security page and runs its actions: changing the password, listing the
 * signed-in devices and ending their sessions. The device list lives in `sessions`, which is read
 * from the server and trimmed locally after a session has been ended. A password change brings a
 * new token that must replace the stored session, and ending other sessions first stores this
 * tab's own one again. Both steps depend on their order around the request.
 */
import type { LoginSession } from "../../contract/account";
import { LONGEST_PASSWORD, SHORTEST_PASSWORD } from "../../contract/choices";
import { api } from "../client/api";
import { ApiError, isRefusal } from "../client/api-error";
import type { Action } from "../client/area";
import { refresh, remote } from "../client/remote";
import { saveSession, session, whilePasswordChanges } from "../client/session";
import { writeOrCheck } from "../client/unkeyed-writes";
import { fieldOf } from "../common/dom";
import { html } from "../common/markup";
import { secondText } from "../common/time-text";
import { dotted } from "../shell/dotted";
import { whenRead } from "../shell/lists";
import { openService } from "../shell/service-page";
import { notify } from "../shell/toast";
import { forgotLink, passwordField } from "../sign-in/password-field";
import { emptyForms, hero } from "./parts";

export const sessions = remote(async () => (await api("GET /auth/sessions")).items, []);

export function openSecurity() {
  openService({ kind: "account-security", title: "账户安全", draw, read: sessions.read, left: emptyForms });
}

/**
 * The refresh button runs the same read as opening the page. The other controls must keep the data
 * attributes that `draw` and `sessionRow` give them.
 */
export const securityActions: Action[] = [
  { control: "[data-phase6-password-change]", on: "submit", run: changePassword },
  { control: "[data-phase6-sessions-refresh]", run: sessions.read },
  { control: "[data-phase6-session-revoke]", run: endSession },
  { control: "[data-phase6-revoke-others]", run: endOtherSessions },
];

function draw() {
  return html`${hero("lock", "密码与登录设备", "修改登录密码，检查并管理当前账号的有效登录设备")}
<form class="card settings-card" data-phase6-password-change>
  <header><h2>修改登录密码</h2><i class="pill">安全设置</i><small>建议使用未在其他平台使用过的独立密码</small></header>
  ${passwordField("当前密码", "currentPassword", "current-password", "请输入当前登录密码")}
  ${forgotLink}
  ${passwordField("新密码", "newPassword", "new-password", `请输入${SHORTEST_PASSWORD}—${LONGEST_PASSWORD}位新密码`)}
  ${passwordField("确认新密码", "confirmPassword", "new-password", "请再次输入新密码")}
  <label class="row compact"><input type="checkbox" class="check" name="logoutOtherSessions" checked /><span>同时退出其他所有登录设备</span></label>
  <button type="submit" class="btn primary wide">确认修改密码</button>
</form>
<section class="card settings-card">
  <header><h2>登录设备</h2><button type="button" class="btn small" data-phase6-sessions-refresh>刷新</button><small>仅展示脱敏设备与网络摘要</small></header>
  <div data-phase6-sessions>${whenRead(sessions, sessionRows, "正在读取真实登录会话…")}</div>
  <button type="button" class="btn wide" data-phase6-revoke-others>退出其他设备</button>
</section>
<p class="fine">登录手机号和收款账户在<button type="button" class="link" data-mine-action="profile">个人信息</button>中更换</p>
<p class="note info">修改成功后当前页面会立即换用后端返回的新登录令牌，旧会话按你的选择撤销。</p>`;
}

function sessionRows() {
  if (sessions.value.length === 0) return html`<p class="kvl-real-empty">暂无有效登录会话</p>`;
  return html`${sessions.value.map(sessionRow)}`;
}

function sessionRow({ id, deviceName, ipHashPrefix, lastSeenAt, expiresAt, current }: LoginSession) {
  // The current device gets a badge in place of the button, so this list offers no way to end the
  // session in use.
  return html`<div class="row">
  <span><b>${deviceName || "未知设备"}</b><small>${dotted(ipHashPrefix || "网络已脱敏", `最近活动 ${secondText(lastSeenAt)}`)}</small><small>到期 ${secondText(expiresAt)}</small></span>
  ${current ? html`<i class="pill ok">当前</i>` : html`<button type="button" class="btn small soft" data-phase6-session-revoke="${id}">退出</button>`}
</div>`;
}

async function changePassword(form: HTMLElement) {
  const newPassword = fieldOf(form, "newPassword").value;
  // Both checks come before the request, so a mistyped or short password costs no attempt at the
  // server.
  if (newPassword !== fieldOf(form, "confirmPassword").value) return notify("两次输入的新密码不一致");
  if (newPassword.length < SHORTEST_PASSWORD) return notify(`新密码至少${SHORTEST_PASSWORD}位`);
  const body = {
    currentPassword: fieldOf(form, "currentPassword").value,
    newPassword,
    logoutOtherSessions: fieldOf(form, "logoutOtherSessions").checked,
    keepsProof: true,
  };
  // Remembered before the request, because somebody else may have signed in by the time the reply
  // arrives.
  const asker = session()?.user.id;
  async function change() {
    const reply = await api("POST /auth/password/change", { body });
    // Without both parts there is no complete session to store, so the reply counts as a failure
    // and the stored session stays untouched.
    if (!reply.token || !reply.session) throw new Error("密码修改响应缺少新会话");
    const signedIn = session();
    // The new session is saved only for the user who asked. The reply's fields replace the old
    // ones, and what it does not mention is kept.
    if (signedIn && signedIn.user.id === asker) saveSession({ ...signedIn, ...reply });
  }
  // The list is read after a lost reply too: that read finds out whether the old token still holds.
  await whilePasswordChanges(change, isAnswer).finally(() => void refresh(sessions));
  // Reached only after success, so a failed attempt keeps what was typed.
  emptyForms();
  notify("密码修改成功，新登录会话已生效");
}

/** Whether the server has definitely refused. After any other failure the password may have been changed. */
const isAnswer = (error: unknown) =>
  isRefusal(error) || (error instanceof ApiError && (error.status === 401 || error.status === 429));

async function endSession({ dataset }: HTMLElement) {
  if (!confirm("确认退出这台设备的登录会话吗？")) return;
  const id = dataset.phase6SessionRevoke ?? "";
  const others = () => sessions.value.filter((other) => other.id !== id);
  // True once the id is missing from the list, because then the filter removes nothing. With three
  // sessions including this one it compares 2 with 3 and is false; after a new read without it, 2
  // with 2.
  const hasEnded = () => others().length === sessions.value.length;
  // Has to come before the next line, which sends the request as soon as it is evaluated.
  handOnSession();
  await writeOrCheck(api("DELETE /auth/sessions/:id", { id }), sessions, hasEnded);
  // After a plain success the list in memory may still hold the ended session, so it is taken out
  // here without another read.
  sessions.set(others());
  notify("该设备已退出登录");
}

async function endOtherSessions() {
  if (!confirm("确认退出除当前设备外的全部登录会话吗？")) return;
  handOnSession();
  const { revokedCount } = await api("POST /auth/sessions/revoke-others", { body: {} });
  // Mirrors what the server has just done: of a list of four, only the entry marked `current`
  // stays.
  sessions.set(sessions.value.filter(({ current }) => current));
  notify(`已退出 ${revokedCount} 台其他设备`);
}

/**
 * Another tab may have the session that is about to end. Once refused it goes on with the one that is stored, and would
 * sign this tab out too if that were still its own. The answer may come late, or never.
 */
function handOnSession() {
  // Storing the session again makes this tab's own one the stored one. When nobody is signed in
  // there is nothing to hand on.
  const own = session();
  if (own) saveSession(own);
}
