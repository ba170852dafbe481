/*
 * Runs the dialog in which an inviter opens the red packets that new friends bring.
 * `startRedPacket` ties drawing and clicks to the dialog; from then on its content follows from
 * the invitation state and from which packet was pressed, is being opened or has failed. `reveal`
 * asks the server, puts the packet from the answer or the refusal into the shared state and then
 * has invitations and wallet read again. A pressed packet stays on show until the dialog is opened
 * anew or another packet is pressed.
 */
import type { LoginRedPacket } from "../../contract/invites";
import { RED_PACKET_HOURS } from "../../rules/growth";
import { yuanText } from "../../rules/money";
import { api } from "../client/api";
import { ApiError } from "../client/api-error";
import type { Action } from "../client/area";
import { invite, paysForFriends } from "../client/invitation";
import { keyedWrite } from "../client/keyed-writes";
import { refresh } from "../client/remote";
import { byId, icon, isShown, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html } from "../common/markup";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { whenRead } from "../shell/lists";
import { drawsItself, redraw } from "../shell/redraw";
import { notify } from "../shell/toast";
import { wallet } from "../wallet/wallet";
import { changeInvitations } from "./invitations";
import { holdNote, lockedButton } from "./parts";
import { NO_REWARDS } from "./rule-texts";
import { openShareSheet } from "./share-sheet";

/** The packet that a new friend brings: the server has drawn its amount, and tells it on opening. */
export function startRedPacket() {
  drawsItself(dialog(), () => draw(byId("inviteLoginPacketCard"), content()));
  closesBy(dialog(), "[data-login-packet-close]");
  onInside(dialog(), "click", "[data-login-packet-invite]", () => {
    closeLayer(dialog());
    openShareSheet();
  });
  // Opening the dialog again is enough to move on, since that clears the pressed packet.
  onInside(dialog(), "click", "[data-login-packet-next]", openRedPacket);
}

/**
 * Without a pressed packet, `shownPacket` falls back to the first pending one. The id has to go
 * before the layer opens, or the last result would show again.
 */
export function openRedPacket() {
  pressedId = undefined;
  openLayer(dialog());
}

export const revealAction: Action = { control: "[data-login-packet-reveal]", run: reveal };

const dialog = () => byId("inviteLoginPacketModal");

/** The packet that was pressed stays on show, whatever becomes of it. */
let pressedId: LoginRedPacket["id"] | undefined;
/**
 * Set only while a request runs: it turns the button's text to "拆开中…" and holds back the button
 * for the next packet.
 */
let openingId: LoginRedPacket["id"] | undefined;
/** These wait behind the others, the latest last: while its friend is suspended, a refused packet stays pending. */
let failedIds: LoginRedPacket["id"][] = [];

/**
 * Packets that never failed have index −1 and come first. With failures [a, b] and a fresh packet
 * c, the order is c, a, b. The filter has already made a new array, so the sort leaves the shared
 * state alone.
 */
function pendingPackets(): LoginRedPacket[] {
  const pending = invite.value?.loginRedPacket.pendingPackets ?? [];
  return pending
    .filter(({ status }) => status === "pending")
    .sort((a, b) => failedIds.indexOf(a.id) - failedIds.indexOf(b.id));
}

/**
 * The pressed packet first, then the first pending one, then the first of all, so that a settled
 * packet is still shown when nothing waits.
 */
function shownPacket(): LoginRedPacket | undefined {
  const { packets = [] } = invite.value?.loginRedPacket ?? {};
  return packets.find(({ id }) => id === pressedId) ?? pendingPackets()[0] ?? packets[0];
}

async function reveal() {
  // Taken once, because the dialog may be showing another packet by the time the answer arrives.
  const id = shownPacket()?.id;
  if (!id) return;
  // Both are set before the redraw, which is what makes the button show that the packet is being
  // opened.
  pressedId = openingId = id;
  redraw();
  try {
    const { packet, walletCredited } = await keyedWrite(
      { prefix: "login-red-packet", scope: [id] },
      (idempotencyKey) => api("POST /invites/login-red-packets/:id/reveal", { id, body: { idempotencyKey } }),
    );
    // An answer without an error is not enough: the wallet must be credited and the packet
    // claimed, and the next line also refuses an amount of 0. The plain errors thrown here carry
    // no packet, so the shared state stays as it was until the refresh.
    if (!walletCredited || packet.status !== "claimed") throw new Error("服务器尚未确认红包入账");
    if (!packet.rewardCents) throw new Error("服务端未返回有效红包金额");
    takePacket(packet);
    // The dialog tells the result itself. The notice is for a user who has closed it or moved on
    // to another packet meanwhile.
    if (!isShown(dialog()) || pressedId !== id) notify(`红包${arrivedText(packet)}`);
  } catch (error) {
    // Moves the packet to the end without listing it twice: if a fails again in [a, b], the list
    // becomes [b, a].
    failedIds = [...failedIds.filter((other) => other !== id), id];
    takePacket(packetIn(error));
    throw error;
  } finally {
    // Also after a failure, or the button would go on saying "拆开中…".
    openingId = undefined;
    redraw();
    void refresh(invite, wallet);
  }
}

/** A refusal tells what has become of the packet. */
function packetIn(error: unknown): LoginRedPacket | undefined {
  // The payload is untyped, so each step down to the packet is optional; an error of another kind
  // yields undefined, which `takePacket` ignores.
  type Refused = { error?: { details?: { packet?: LoginRedPacket } } } | undefined;
  return error instanceof ApiError ? (error.payload as Refused)?.error?.details?.packet : undefined;
}

/**
 * Replaces the packet by its id, puts it first and derives the pending list and count from the
 * full list, so that the three agree. With a and b pending, a claimed a leaves [b] and a count of
 * 1.
 */
function takePacket(packet: LoginRedPacket | undefined) {
  if (!packet) return;
  changeInvitations(({ loginRedPacket: before }) => {
    const packets = [packet, ...before.packets.filter(({ id }) => id !== packet.id)];
    const pendingPackets = packets.filter(({ status }) => status === "pending");
    return { loginRedPacket: { ...before, packets, pendingPackets, pendingCount: pendingPackets.length } };
  });
}

const arrivedText = ({ rewardCents = 0 }: LoginRedPacket) => `已到账 ${yuanText(rewardCents)}元`;

function content() {
  const most = paysForFriends() ? invite.value?.loginRedPacket.maximumReward : undefined;
  return html`<header class="head">${[
    html`<span class="tags"><i class="flag pin">福利10</i>${most !== undefined && html`<i class="pill">最高 ${most} 元</i>`}</span>`,
    html`<button type="button" class="close" aria-label="关闭" data-login-packet-close>${icon("close")}</button>`,
  ]}</header>
<h2 id="inviteLoginPacketTitle">好友首登微信红包</h2>
<div class="growth-packet" aria-hidden="true">¥<b>拆</b></div>
${whenRead(invite, packetState)}
<small>红包生成后${RED_PACKET_HOURS}小时内领取，逾期失效</small>`;
}

const obstacles = {
  pending_review: ["风控待确认", "账号存在中高风险，核验通过前红包不会进入收益钱包。", "风控待确认"],
  expired: ["红包已过期", `红包生成后${RED_PACKET_HOURS}小时内未领取，现已失效且不补发。`, "已过期"],
  rejected: ["红包资格未通过", "账号、邀请关系、实名微信、设备或反作弊核验未通过。", "已拒绝"],
  frozen: ["红包已冻结", "领取后发现风险或作弊，奖励已停止并按规则处理。", "已冻结"],
} as const;

/** Another server may have more of them. */
const knownStates = ["pending", "claimed", ...Object.keys(obstacles)];

function packetState() {
  const packet = shownPacket();
  const told = (result: string, explanation: string) =>
    html`<div role="status"><h3>${result}</h3><p class="fine">${explanation}</p>${holdNote(packet?.reason)}</div>`;
  // A status outside `knownStates` is treated like no packet at all. The lookup in `obstacles`
  // further down relies on this, as taking an undefined entry apart would throw.
  if (!packet || !knownStates.includes(packet.status)) {
    if (!paysForFriends()) return told("暂无待拆红包", NO_REWARDS);
    return html`${told("暂无待拆红包", "新好友通过您的邀请注册登录，并绑定已实名微信后，您可获得一次拆红包机会。")}
<button type="button" class="btn primary wide" data-login-packet-invite>立即邀请好友</button>`;
  }
  if (packet.status === "pending") {
    return html`${told(`您有${invite.value?.loginRedPacket.pendingCount}个待拆红包`, "红包金额已由服务端生成，点击后复核资格并领取。")}
<button type="button" class="btn primary wide" data-login-packet-reveal="${packet.id}">${packet.id === openingId ? "拆开中…" : "拆红包"}</button>
${nextButton(packet)}`;
  }
  // Only claimed packets and those with an entry in `obstacles` get this far.
  const [result, explanation, button] =
    packet.status === "claimed"
      ? [arrivedText(packet), "奖励账本和收益钱包均已由服务器确认。", "已到账"]
      : obstacles[packet.status];
  return html`${told(result, explanation)}${lockedButton(button, "btn wide")}${nextButton(packet)}`;
}

/** Below the packet that was pressed, once its answer is there */
function nextButton({ id }: LoginRedPacket) {
  // The packet on show is left out of the count, since after a refusal it may itself still be
  // pending.
  const others = pendingPackets().filter((other) => other.id !== id);
  if (id !== pressedId || id === openingId || others.length === 0) return;
  return html`<button type="button" class="btn soft wide" data-login-packet-next>还有${others.length}个待拆红包</button>`;
}
