/*
 * Shows the current settings, the state of the outside providers and the history of versions, and
 * saves changes as a new version. `ask` turns a failed reading into a value, so `draw` chooses
 * between an error card and the full page. On submit, `save` compares the form with the version in
 * the page's value, asks for confirmation and sends the differences with that version's number.
 * Afterwards it reads the page again, both on success and on a version conflict.
 */
import { SHORTEST_REASON } from "../../../contract/choices";
import { systemConfig } from "../../client/account";
import { api, type ReplyOf } from "../../client/api";
import { ApiError, isRefusal } from "../../client/api-error";
import type { Action } from "../../client/area";
import { keyedWrite } from "../../client/keyed-writes";
import { refresh } from "../../client/remote";
import { html } from "../../common/markup";
import { statusMessage } from "../../common/problem";
import { notify } from "../../shell/toast";
import { onConsole } from "../frame/console";
import { markSaved } from "../frame/editors";
import { textsOf } from "../frame/forms";
import { consolePage } from "../frame/page";
import { card, cardHead, facts, firstPage, listOr, rangePager, row, stat } from "../frame/parts";
import { withConcern } from "../frame/questions";
import { pill, warning } from "../frame/records";
import { timeText } from "../frame/texts";
import { changedSettings, configurationForm, isOn, settingNames, switchNotes } from "./configuration-form";

type Configuration = ReplyOf<"GET /admin/system/config">;
type Provider = Configuration["providers"]["sms"];
type History = ReplyOf<"GET /admin/system/config/audit">;

export const configurationPage = consolePage({
  mode: "configuration",
  loading: "正在读取通用系统配置的真实数据…",
  first: firstPage,
  // Configuration and history are read together and shown only together: if either fails, the
  // result is the error alone. Failure is returned as a value so that the page can explain it in
  // its own words and offer a retry button.
  ask: (query: typeof firstPage) =>
    Promise.all([api("GET /admin/system/config"), api("GET /admin/system/config/audit", { query })]).then(
      ([configuration, history]) => ({ configuration, history }),
      (error: unknown) => ({ error }),
    ),
  draw: (found) => ("error" in found ? failure(found.error) : page(found.configuration, found.history)),
});

function failure(error: unknown) {
  const byStatus: Record<number, [title: string, text: string]> = {
    403: ["无权查看系统配置", "该页面只允许平台管理员访问。"],
    503: ["系统配置服务暂不可用", "服务端暂时无法读取配置，请稍后重试。"],
  };
  // Errors that did not come as an `ApiError` count as status 0, which has no entry, and so get
  // the general title with the message from `statusMessage`.
  const [title, text] = byStatus[(error instanceof ApiError && error.status) || 0] ?? [
    "系统配置读取失败",
    statusMessage(error),
  ];
  return card(
    { title },
    html`<p role="alert">${text}</p><button type="button" class="btn" data-phase7-config-refresh>重新读取</button>`,
  );
}

function valueText(value: unknown) {
  // Booleans must be handled first, or false would fall through to the line below and read as
  // empty instead of switched off.
  if (typeof value === "boolean") return value ? "开启" : "关闭";
  // Undefined, null and "" all read as empty, so a setting never stored looks the same as one that
  // was cleared.
  return String(value || "（空）");
}

function page({ current, providers }: Configuration, { items, total, limit, offset }: History) {
  const { version, createdAt, settings } = current;
  const tiles = switchNotes.map(([name]) => {
    // Goes through `isOn`, so a switch with nothing stored appears as open here, just as it is
    // ticked in the form.
    const isOpen = isOn(settings, name);
    return stat(settingNames[name], valueText(isOpen), "真实业务开关", isOpen ? "" : "pending");
  });
  return [
    html`<div class="kvl-admin-status-grid kvl-ops-summary five">${stat("当前版本", `v${version}`, timeText(createdAt))}${tiles}</div>`,
    warning("本页与“运行状态”相互独立。这里只管理非敏感展示字段和业务开关；第三方凭据只能由服务端环境配置。"),
    html`<div class="kvl-config-columns">${configurationForm(version, settings)}${providerCard(providers)}</div>`,
    cardHead({
      title: "配置审计",
      note: "只读版本历史；不展示手机号、请求指纹、幂等键或凭据",
      tag: `${total} 条`,
    }),
    listOr(items, changeCard, "暂无系统配置审计记录"),
    rangePager({ limit, offset }, items.length, total),
  ];
}

function providerCard({ sms, payment, payout, realName, wechat, note }: Configuration["providers"]) {
  // The keys are the captions of the rows, in this order. The last provider is optional: spreading
  // undefined adds nothing, so it gets no row.
  const providers = {
    短信: sms,
    支付: payment,
    打款: payout,
    实名认证: realName,
    ...(wechat && { 微信绑定: wechat }),
  };
  return card(
    { title: "第三方提供商状态", note: "仅显示提供商名称、是否配置及脱敏字段" },
    Object.entries(providers).map(([name, { configured, provider, fields = {} }]) =>
      row(
        name,
        html`提供商：${provider || "未设置"}${Object.keys(fields).length > 0 && html`<br>${credentialsText(fields)}`}`,
        configured ? pill("已配置", "ok") : pill("未配置"),
      ),
    ),
    html`<p><small>${note || "原始密钥不可读取或修改"}</small></p>`,
  );
}

/**
 * A field that is configured but has no masked value reads as configured; a value is shown only in
 * its masked form.
 */
const credentialsText = (fields: NonNullable<Provider["fields"]>) =>
  Object.entries(fields)
    .map(
      ([name, { configured, valueMasked }]) => `${name}：${configured ? valueMasked || "已配置" : "未配置"}`,
    )
    .join(" · ");

/** "开放新提现申请", "开启 → 关闭" */
function changesOf(names: string[], before: object, after: object): [caption: string, change: string][] {
  // `Object(...)` allows a lookup by a plain string and turns null or undefined into an empty
  // object, so the value then reads as empty instead of throwing.
  const valueIn = (settings: object, name: string) => valueText(Object(settings)[name]);
  // Starts from `settingNames` and not from `names`, which fixes the order and drops fields that
  // have no caption. Names the list does not know never reach the screen.
  return Object.entries(settingNames)
    .filter(([name]) => names.includes(name))
    .map(([name, caption]) => [caption, `${valueIn(before, name)} → ${valueIn(after, name)}`]);
}

function changeCard(change: History["items"][number]) {
  const { configVersion, createdAt, actor, reason, changedFields, before, after } = change;
  // The tag counts these lines and not `changedFields`. A change that touched only fields without
  // a caption therefore shows 0 and the fallback sentence.
  const lines = changesOf(changedFields, before, after);
  return card(
    {
      title: `配置版本 v${configVersion}`,
      note: `${timeText(createdAt)} · ${actor.displayName}（${actor.publicId}）`,
      tag: `${lines.length} 项变化`,
    },
    html`<p>${reason}</p>`,
    lines.length > 0 ? facts(Object.fromEntries(lines)) : html`<p>没有可展示的白名单字段变化</p>`,
  );
}

export function startConfiguration() {
  onConsole("click", "[data-phase7-config-refresh]", () => configurationPage.open());
}

export const configurationActions: Action[] = [
  { control: "[data-phase7-config-form]", on: "submit", run: save },
];

/**
 * Nothing is sent until there is a difference, the reason is long enough and the question has been
 * confirmed. The comparison and `expectedVersion` both come from the page's value as it is at the
 * moment of submitting.
 */
async function save(form: HTMLElement) {
  const found = configurationPage.value;
  if (!found || "error" in found) return;
  const { version, settings: current } = found.configuration.current;
  const settings = changedSettings(form, current);
  if (Object.keys(settings).length === 0) return notify("当前表单没有配置变化，不会创建空版本");
  const { reason = "" } = textsOf(form);
  if (reason.length < SHORTEST_REASON) return notify(`修改原因至少填写${SHORTEST_REASON}个字`);
  // `settings` holds only changed fields, so false here means a switch being turned off now. One
  // that was already off is undefined and is not mentioned again.
  const closed = switchNotes.filter(([name]) => settings[name] === false).map(([name]) => settingNames[name]);
  const question =
    closed.length > 0
      ? `本次将关闭：${closed.join("、")}。对应新业务请求会被正式后端阻止，确认继续吗？`
      : `确认创建系统配置 v${version + 1} 吗？`;
  // One line per change for the question, such as 开放新提现申请：开启 → 关闭. The new side can be read from
  // `settings` because only changed names are asked for.
  const changes = changesOf(Object.keys(settings), current, settings).map((change) => change.join("："));
  if (!confirm(withConcern(question, ...changes))) return;

  // The version is part of the wish and so of the key's scope: the same settings sent against a
  // later version are a new write, not a repetition.
  const wish = { settings, expectedVersion: version, reason };
  try {
    const { duplicated } = await keyedWrite(
      { prefix: "system-config", scope: ["settings", wish] },
      (idempotencyKey) => api("PATCH /admin/system/config", { body: { ...wish, idempotencyKey } }),
    );
    // Reached only when the write has succeeded. After a conflict the form is not marked as saved.
    markSaved(form);
    notify(duplicated ? "配置请求已幂等重放，当前版本未重复创建" : "系统配置新版本已创建并立即生效");
  } catch (error) {
    // Only the version conflict is dealt with here. Other errors are thrown on, which also skips
    // the reading at the end.
    if (!isRefusal(error) || error.code !== "SYSTEM_CONFIG_VERSION_CONFLICT") throw error;
    notify("配置已被其他管理员更新，已重新读取最新版本；请核对后重新确认");
  }
  // Runs after success and after a conflict alike; in the second case it brings in the colleague's
  // version to compare with. The client's own `systemConfig` is refreshed too, as it would
  // otherwise keep the settings from before.
  await Promise.all([refresh(systemConfig), configurationPage.read()]);
}
