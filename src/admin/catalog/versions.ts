import type { CatalogType } from "../../../contract/admin/catalog";
import { isAhead } from "../../../rules/deadlines";
import { api, type ReplyOf } from "../../client/api";
import { html } from "../../common/markup";
import { serverNow } from "../../common/server-time";
import { openDrawer } from "../frame/drawer";
import { dateAndTime, type fieldsOf } from "../frame/editors";
import { instantOf, localMinute } from "../frame/exact-texts";
import { card, listOr } from "../frame/parts";
import { json, recordRow } from "../frame/records";
import { timeText, whoText } from "../frame/texts";

interface Timed {
  effectiveAt: string | null;
}

interface Versions<Version extends Timed = Timed> {
  latest?: Version;
  current?: Version;
  scheduled: Version[];
}

const effectiveText = ({ effectiveAt }: Timed) => (effectiveAt ? timeText(effectiveAt) : "立即生效");

/** `termsOf` says what is in force: the editor above shows the newest version, which may only be planned. */
export function versionLine<Version extends Timed>(
  { current, scheduled }: Versions<Version>,
  termsOf: (version: Version, time: string) => string,
  promise: string,
) {
  return html`<p class="kvl-admin-version-line">${[
    html`<span>当前生效 ${current ? termsOf(current, effectiveText(current)) : "尚未生效"}</span>`,
    scheduled.length > 0 && html`<b>未来版本${scheduled.length}个</b>`,
    html`<span>${promise}</span>`,
  ]}</p>`;
}

/** An editor shows the newest version. While that waits, so does what is saved over it, unless the time is changed. */
function plannedTime(versions?: Versions) {
  const time = versions?.latest?.effectiveAt;
  return versions?.scheduled.find(({ effectiveAt }) => effectiveAt === time)?.effectiveAt;
}

export const timeField = (fields: ReturnType<typeof fieldsOf>, versions?: Versions) =>
  fields.input("定时生效（留空立即）", "effectiveAt", localMinute(plannedTime(versions)), dateAndTime());

export function wishedTime(typed: string | undefined, versions?: Versions) {
  if (!typed) return {};
  const planned = plannedTime(versions);
  const effectiveAt = instantOf(typed, planned);
  // The server takes a time that has passed for at once. That of a plan may pass while its editor is open.
  if (effectiveAt !== planned && !isAhead(effectiveAt, serverNow()))
    throw new Error("定时生效的时间已过：立即生效请留空");
  return { effectiveAt };
}

/**
 * The question says from when on the new version holds, and what becomes of a plan. While there is one, its terms are
 * what the editor began from: `termsOf` names those in which the new version differs from what is in force.
 */
export function planLines<Terms>(
  wish: NoInfer<Terms> & ReturnType<typeof wishedTime>,
  versions: Versions<NoInfer<Terms> & Timed> | undefined,
  termsOf: (terms: Terms) => Record<string, string | number>,
): string[] {
  const planned = versions?.scheduled.flatMap((version) => version.effectiveAt ?? []) ?? [];
  const { effectiveAt } = wish;
  const from = effectiveAt && isAhead(effectiveAt, serverNow()) ? effectiveAt : "";
  const start = `生效时间：${from ? timeText(from) : "立即"}`;
  if (planned.length === 0) return [start];
  // A plan may have come into force since the page was read.
  const begun = versions?.scheduled.filter((version) => !isAhead(version.effectiveAt, serverNow())).pop();
  const inForce = begun ?? versions?.current;
  const wished = termsOf(wish);
  const differences = Object.entries(inForce ? termsOf(inForce) : {})
    .filter(([name, term]) => term !== wished[name])
    .map(([name, term]) => `${name} ${term} → ${wished[name]}`);
  return [
    start,
    ...(differences.length > 0 ? [`与现行相比：${differences.join("，")}`] : []),
    ...planned.map(
      (time) => `原定 ${timeText(time)} 生效的版本：${time < from ? "照常生效" : "由本次修改取代"}`,
    ),
  ];
}

type Change = ReplyOf<"GET /admin/config-audit">["items"][number];

export const readChanges = async (entityType: CatalogType) =>
  (await api("GET /admin/config-audit", { query: { entityType, limit: 100 } })).items;

export function changesCard(changes: Change[]) {
  const rowOf = (change: Change) => {
    const { entityType, entityId, actor, createdAt, configVersion } = change;
    return recordRow(
      html`data-admin-audit-detail="${changes.indexOf(change)}"`,
      `${entityType === "product" ? "商品" : "会员权益"} · ${entityId}`,
      html`${actor.displayName}（${actor.publicId}） · ${timeText(createdAt)}<br>生效：${effectiveText(change)}`,
      `v${configVersion} ›`,
    );
  };
  return card(
    { title: "配置修改记录", note: "点击记录查看修改前后快照和操作者", tag: `${changes.length} 条` },
    listOr(changes.slice(0, 50), rowOf, "暂无配置修改记录"),
  );
}

export function openChange(change: Change) {
  openDrawer({
    above: `操作审计 / ${change.entityType}`,
    title: () => `${change.entityId} · v${change.configVersion}`,
    draw: () => [
      card(
        { title: "操作者与生效时间" },
        html`<p>${whoText(change.actor)}<br>操作：${timeText(change.createdAt)}<br>生效：${effectiveText(change)}</p>`,
      ),
      card({ title: "修改前" }, json(change.before ?? {})),
      card({ title: "修改后" }, json(change.after ?? change)),
    ],
  });
}
