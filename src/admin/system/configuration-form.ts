/*
 * Draws the form for the general settings and works out which of them a submitted form changes.
 * `settingNames` lists the settings that can be edited and `switchNotes` picks out those that are
 * on or off; the configuration page uses both lists for its tiles, questions and history. The form
 * is drawn from the stored settings, and `changedSettings` later compares its contents with the
 * stored settings passed to it, so that only differences are sent.
 */
import type { SystemSettings } from "../../../contract/account";
import type { Switch } from "../../../rules/switches";
import { html } from "../../common/markup";
import { fieldsOf, saveButton } from "../frame/editors";
import { textsOf } from "../frame/forms";
import { cardHead } from "../frame/parts";

/**
 * A setting takes part in the comparison and in the history only if it is named here. The order of
 * the keys is also the order in which changes are listed.
 */
export const settingNames: Record<keyof SystemSettings, string> = {
  platformName: "平台名称",
  supportLabel: "客服名称",
  announcementBanner: "全站公告横幅",
  registrationEnabled: "开放新用户注册",
  taskPublishingEnabled: "开放新任务发布",
  withdrawalsEnabled: "开放新提现申请",
  supportEnabled: "开放新客服工单与用户回复",
};

/**
 * Being in this list is what makes `changedSettings` read a setting as a tick instead of a text. A
 * switch left out would be compared by its text and not as true or false.
 */
export const switchNotes: [Switch, string][] = [
  ["registrationEnabled", "关闭后阻止注册短信发送、核验和最终注册"],
  ["taskPublishingEnabled", "关闭后阻止创建新任务，既有任务与履约不受影响"],
  ["withdrawalsEnabled", "关闭后阻止新提现，既有提现仍可查询和处理；新人福利照常到期"],
  ["supportEnabled", "关闭后阻止新工单和用户追加消息，既有工单仍可查询"],
];

/** A switch of which nothing is stored is on. */
export const isOn = (settings: Partial<SystemSettings>, name: Switch) => settings[name] !== false;

export function configurationForm(version: number, settings: Partial<SystemSettings>) {
  // Names and switches are keyed by version, so they get a new key when a new version appears. The
  // banner and the reason use a key without a version, which stays the same when a colleague saves
  // first.
  const fields = fieldsOf(`settings v${version}`);
  const ownWords = fieldsOf("settings");
  const nameField = (name: "platformName" | "supportLabel") =>
    fields.input(settingNames[name], name, settings[name] ?? "", html`required minlength="2" maxlength="40"`);
  const boxes = switchNotes.map(
    ([name, note]) =>
      html`<div class="kvl-config-switch ${!isOn(settings, name) && "off"}">${fields.tick(settingNames[name], name, isOn(settings, name))}<small>${note}</small></div>`,
  );
  return html`<form class="kvl-admin-card" data-phase7-config-form data-version="${version}">${[
    cardHead({
      title: "通用系统配置",
      note: "每次保存创建不可覆盖的新版本；仅提交本次发生变化的字段",
      tag: `当前 v${version}`,
    }),
    nameField("platformName"),
    nameField("supportLabel"),
    html`<small>账号停用或手机号被换的用户凭它联系客服，请写上不用登录也能打通的电话，如“榕帆客服 400-000-0000”</small>`,
    ownWords.text(
      settingNames.announcementBanner,
      "announcementBanner",
      settings.announcementBanner ?? "",
      html`maxlength="200" placeholder="留空即不展示公告横幅"`,
    ),
    html`<div class="kvl-config-switches">${boxes}</div>`,
    ownWords.text(
      "修改原因",
      "reason",
      "",
      html`required minlength="2" maxlength="500" placeholder="说明本次调整原因，写入不可变审计记录"`,
    ),
    saveButton("确认并创建新配置版本"),
  ]}</form>`;
}

/** Also those of which nothing is stored yet */
export function changedSettings(
  form: HTMLElement,
  current: Partial<SystemSettings>,
): Partial<SystemSettings> {
  const texts = textsOf(form);
  // `flatMap` removes one level of nesting: an empty array drops the setting, and the doubled
  // brackets keep name and value together as a pair for `Object.fromEntries`.
  const changed = Object.keys(settingNames).flatMap((name) => {
    const isSwitch = switchNotes.some(([own]) => own === name);
    // An unticked box is absent from the texts, so presence is the value. With
    // `withdrawalsEnabled` stored as true and its box unticked, the result is false and the
    // setting counts as changed.
    const value = isSwitch ? name in texts : texts[name];
    // Compared with the raw stored value, not with `isOn`. A switch with nothing stored is drawn
    // ticked, yet true differs from undefined, so it is sent as true with the first save.
    return value === Object(current)[name] ? [] : [[name, value]];
  });
  return Object.fromEntries(changed);
}
