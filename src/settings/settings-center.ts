/*
 * Draws the settings centre from one table and runs the row that is pressed. `groups` holds the
 * text, look and behaviour of each row; `drawSettings` turns it into markup, and the handler set
 * up in `startSettings` finds the pressed row again by its `action`. State such as the font
 * switch, the real-name badge and the user's role is asked for through functions while drawing, so
 * a redraw shows the current state. Logging out takes two steps: the row opens a dialog, and
 * `logOut` does the work.
 */
import { profile } from "../client/account";
import { session } from "../client/session";
import { byId, icon, onInside } from "../common/dom";
import { html, type Markup } from "../common/markup";
import { openEntry } from "../shell/entries";
import { closeLayer, closesBy, openLayer } from "../shell/layers";
import { openService, servicePage } from "../shell/service-page";
import { logoutCurrentAccount } from "../sign-in/sign-in-actions";
import { openAbout, openVersion, VERSION } from "./about-views";
import { openAgreements } from "./agreements-view";
import { clearCache, hasLargeFont, switchLargeFont } from "./display";
import { openPreferences } from "./preferences-view";
import { openPrivacy } from "./privacy-view";
import { openSecurity } from "./security-view";

export function openSettings() {
  openService({ kind: "user-settings", title: "设置中心", draw: drawSettings });
}

/**
 * Looked up at each use, so loading this module does not need the dialog to exist yet.
 */
const logoutDialog = () => byId("kvlSettingsLogoutDialog");

interface Row {
  /**
   * The key between the drawn button and this table. It must be unique: the lookup stops at the
   * first match, and a second row of the same name would never run.
   */
  action: string;
  iconName: string;
  /**
   * Written to a data attribute for the styles. Only "danger" is added as a class as well.
   */
  tone: string;
  title: string;
  note: string;
  /**
   * The result is dropped, so an async function fits too, but it has to report its own failures.
   */
  run: () => unknown;
  /** Stands before the arrow. */
  end?: () => Markup;
  /** Makes the row a switch. */
  isOn?: () => boolean;
  /**
   * Left out, the row is shown. Otherwise it is asked at every draw.
   */
  isShown?: () => boolean;
}

/**
 * Groups and rows appear on the page in the order they have here.
 */
const groups: { title: string; note: string; isDanger?: boolean; rows: Row[] }[] = [
  {
    title: "通用设置",
    note: "显示与页面偏好",
    rows: [
      {
        action: "version",
        iconName: "refresh",
        tone: "red",
        title: "版本信息",
        note: "当前网页端版本与更新说明",
        run: openVersion,
        end: () => html`<i class="pill">${VERSION}</i>`,
      },
      {
        action: "about",
        iconName: "info",
        tone: "gold",
        title: "关于榕帆集",
        note: "平台定位、服务边界与安全提示",
        run: openAbout,
      },
      {
        action: "cache",
        iconName: "trash",
        tone: "blue",
        title: "清除页面缓存",
        note: "仅清理显示缓存，不影响账号和业务数据",
        run: clearCache,
      },
      {
        action: "large-font",
        iconName: "type",
        tone: "purple",
        title: "大号字体",
        note: "任务详情与功能页面使用更大字号",
        run: switchLargeFont,
        isOn: hasLargeFont,
      },
    ],
  },
  {
    title: "账户与通知",
    note: "安全、认证与消息",
    rows: [
      {
        action: "verification",
        iconName: "shield",
        tone: "green",
        title: "实名认证",
        note: "核验身份并保护任务与资金安全",
        // Passes `openSettings` along as the place to return to.
        run: () => openEntry("real-name", { returnTo: openSettings }),
        end: realNameBadge,
      },
      {
        action: "security",
        iconName: "lock",
        tone: "blue",
        title: "账户安全",
        note: "修改密码与管理登录设备",
        run: openSecurity,
      },
      {
        action: "notifications",
        iconName: "bell",
        tone: "gold",
        title: "通知设置",
        note: "站内通知、短信与免打扰设置",
        run: openPreferences,
      },
    ],
  },
  {
    title: "协议与隐私",
    note: "授权记录和个人数据",
    rows: [
      {
        action: "agreement",
        iconName: "document",
        tone: "purple",
        title: "用户协议",
        note: "查看平台规则与协议授权记录",
        run: openAgreements,
      },
      {
        action: "privacy",
        iconName: "eye",
        tone: "green",
        title: "隐私政策",
        note: "个人数据、授权记录与账号注销",
        run: openPrivacy,
      },
    ],
  },
  {
    title: "账号操作",
    note: "谨慎操作当前账号",
    isDanger: true,
    rows: [
      {
        action: "admin",
        iconName: "grid",
        tone: "gray",
        title: "平台管理后台",
        note: "用户、任务、资金与运营管理",
        run: openConsole,
        // Follows whoever is signed in at the time of drawing; without a session the comparison is
        // false and the row is left out.
        isShown: () => session()?.user.role === "admin",
      },
      {
        action: "logout",
        iconName: "logout",
        tone: "danger",
        title: "退出当前账号",
        note: "退出后需要重新验证登录",
        // Only asks. The session ends in `logOut`, not here.
        run: () => openLayer(logoutDialog()),
        end: () => html`<small>安全退出</small>`,
      },
    ],
  },
];

export function startSettings() {
  // One handler on the page serves all rows, so rows that are drawn anew need none of their own.
  // An action that is not in the table does nothing.
  onInside(byId("kvlRealServicePage"), "click", "[data-kvl-settings-action]", ({ dataset }) =>
    groups
      .flatMap(({ rows }) => rows)
      .find(({ action }) => action === dataset.kvlSettingsAction)
      ?.run(),
  );
  closesBy(logoutDialog(), '[data-kvl-settings-logout="cancel"]');
}

export function logOut() {
  // The dialog and the page are closed first, so the settings do not stay open while the request
  // runs.
  closeLayer(logoutDialog());
  servicePage.close();
  // Not awaited: if the request hangs, the button would still be busy for the next user who signs in.
  void logoutCurrentAccount();
}

function openConsole() {
  // The settings close before the console opens, so they do not remain over it.
  servicePage.close();
  openEntry("admin");
}

function drawSettings() {
  return html`${groups.map(
    ({ title, note, isDanger, rows }) => html`<section class="settings-group">
  <header class="head ${isDanger && "danger"}"><h2>${title}</h2><small>${note}</small></header>
  <div class="card rows">${rows.filter(({ isShown }) => isShown?.() ?? true).map(drawRow)}</div>
</section>`,
  )}`;
}

function drawRow({ action, iconName, tone, title, note, end, isOn }: Row) {
  // Plain rows have no `isOn` and get no switch attributes. `String` is needed because a bare
  // false means "leave this out" in these templates, while `aria-checked` must spell out "false".
  const asSwitch = isOn && html`role="switch" aria-checked="${String(isOn())}"`;
  return html`<button type="button" class="kvl-settings-row row ${tone === "danger" && tone}" data-kvl-settings-action="${action}" data-setting-tone="${tone}" ${asSwitch}>
  <i class="glyph plain">${icon(iconName)}</i><span><b>${title}</b><small>${note}</small></span>${end?.()}${isOn ? html`<i class="switch ${isOn() && "on"}"></i>` : icon("next", "small")}
</button>`;
}

function realNameBadge() {
  // Until the profile has been read its status is unknown, so no badge is shown rather than a
  // wrong one.
  if (!profile.value) return html``;
  const status = profile.value.realNameStatus;
  if (status === "verified") return html`<i class="pill ok">已认证</i>`;
  // Every status other than verified and pending invites the user to start the check.
  return html`<i class="pill warn">${status === "pending" ? "核验中" : "去认证"}</i>`;
}
