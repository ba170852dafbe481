import { ownUserId } from "../../client/account";
import { isServerUp } from "../../client/api";
import { type Remote, refresh, remote } from "../../client/remote";
import { byId, icon, show } from "../../common/dom";
import { draw, setAside } from "../../common/draw";
import { html, type Markup, type MarkupValue } from "../../common/markup";
import { drawsItself, leaveUncaught, redrawNow } from "../../shell/redraw";
import { consoleElement, onConsole, showConsole, whenConsoleCloses } from "./console";
import { filtersOf } from "./forms";
import { type Mode, modes, sidebarGroups } from "./modes";

interface Plan<State, Value> {
  /** Marks the sidebar and heads the context bar. 刷新数据 leads to the page that the table has for it. */
  mode: Mode;
  /** Shown until the page is read */
  loading: string;
  /** Tab, filters and offset as each administrator finds them first; they outlive leaving the page. */
  first: NoInfer<State>;
  ask: (state: State) => Promise<Value>;
  /** What follows the context bar */
  draw: (value: Value, state: State) => MarkupValue;
  /** Tabs and filter form. `draw` places them itself; here they stay while the page loads or has failed. */
  controls?: (state: State) => Markup;
  /** The bold line over the reason of a failure */
  failure?: string;
  /** What follows a failure: a way on that needs nothing of what could not be read */
  wayOn?: () => Markup;
}

export interface ConsolePage<State, Value> {
  /** Shows the page anew, from its loading line. */
  open: (changes?: { [Name in keyof State]?: State[Name] | undefined }) => void;
  /** After a write: reads again in place if the page is shown. Content, typed text and position stay. Never fails. */
  read: () => Promise<void>;
  /** Takes over at once what a write has done. */
  change: (changed: (value: Value) => Value) => void;
  readonly state: State;
  /** What is shown now */
  readonly value: Value | undefined;
}

let shown:
  | { mode: Mode; content: () => MarkupValue; open: (changes: object) => void; read: () => Promise<void> }
  | undefined;

export const shownMode = () => shown?.mode;

/** After a write that can be made on several pages: reads the one that is shown again in place. Never fails. */
export const readShownPage = () => refresh(...(shown ? [shown] : []));

/** A page of the console. Each opening has its own `remote`, so a late reply to an earlier one changes nothing. */
export function consolePage<State extends object, Value>(
  plan: Plan<State, Value>,
): ConsolePage<State, Value> {
  let kept = { userId: "", state: plan.first };
  let opening: { source: Remote<Value | undefined>; page: typeof shown } | undefined;
  const source = () => (opening?.page === shown ? opening?.source : undefined);
  const ownState = () => (kept.userId === ownUserId() ? kept.state : plan.first);

  function open(changes: object = {}) {
    const state = { ...ownState(), ...changes };
    kept = { userId: ownUserId(), state };
    const source = remote<Value | undefined>(() => plan.ask(state), undefined);
    function content() {
      if (source.value === undefined) return unread(plan, state, source.problem);
      try {
        return plan.draw(source.value, state);
      } catch (error) {
        leaveUncaught(error);
        return unread(plan, state, "页面数据无法显示，请刷新后重试");
      }
    }
    shown = { mode: plan.mode, content, open, read: source.read };
    opening = { source, page: shown };
    begin();
    void refresh(source);
  }

  return {
    open,
    async read() {
      const shownSource = source();
      if (shownSource) await refresh(shownSource);
    },
    change(changed) {
      const value = source()?.value;
      if (value !== undefined) source()?.set(changed(value));
    },
    get state() {
      return ownState();
    },
    get value() {
      return source()?.value;
    },
  };
}

function unread<State, Value>(
  { controls, loading, failure, wayOn }: Plan<State, Value>,
  state: State,
  problem: string,
) {
  const above = controls && html`<section class="card stack">${controls(state)}</section>`;
  if (!problem) return html`${above}<p class="kvl-admin-card empty" role="status">${loading}</p>`;
  return html`${above}<p class="kvl-admin-card kvl-admin-empty empty" role="alert">${failure && html`<b>${failure}</b>`}${problem}</p>${wayOn?.()}`;
}

const body = () => byId("kvlAdminBody");

/** The body begins empty: what was typed into one page must not turn up in a field of the next. */
function begin() {
  showConsole();
  const hadFocus = body().contains(document.activeElement);
  setAside(body());
  redrawNow();
  if (hadFocus) body().focus();
}

export function startPages() {
  drawsItself(consoleElement(), drawPage);
  onConsole("input", "[data-admin-local-filter]", filterCards);
  onConsole("click", "#kvlAdminBody [data-offset]", ({ dataset }) =>
    shown?.open({ offset: Number(dataset.offset) }),
  );
  onConsole("submit", "#kvlAdminBody .kvl-ops-filter", (form) => {
    shown?.open({ ...filtersOf(form), offset: 0 });
  });
  whenConsoleCloses(() => {
    shown = undefined;
    setAside(body());
  });
}

function drawPage() {
  if (!shown) return;
  draw(byId("kvlAdminSidebar"), sidebar(shown.mode));
  draw(body(), html`${contextBar(shown.mode)}${shown.content()}`);
  filterCards();
}

function sidebar(current: Mode) {
  const groups = Object.entries(sidebarGroups).map(
    ([heading, entries]) =>
      html`<h2>${heading}</h2>${entries.map(
        ([mode, sign, label = modes[mode][0]]) =>
          html`<button type="button" class="${mode === current && "on"}" data-admin-tab="${mode}" title="${label}"
  aria-label="${label}" aria-current="${String(mode === current)}">${[
    html`<i>${sign}</i>`,
    html`<span>${label}</span>`,
  ]}</button>`,
      )}`,
  );
  return html`<header><img src="./logo.svg" alt="榕" width="36" height="36"><b>榕帆集<small>ADMIN CONSOLE</small></b></header>${[
    groups,
    html`<footer class="${!isServerUp && "down"}"><i></i><span>${isServerUp ? "真实后端在线" : "后端暂时无法读取"}</span></footer>`,
  ]}`;
}

function contextBar(mode: Mode) {
  const [title, subtitle] = modes[mode];
  return html`<header class="kvl-admin-context">
  <div><small>榕帆集管理中心 / ${title}</small><h1>${title}</h1><small>${subtitle}</small></div>
  <label class="control">${icon("filter", "small")}<input data-admin-local-filter aria-label="全局筛选" placeholder="筛选当前页面"></label>
  <button type="button" class="btn" data-admin-refresh>${icon("refresh", "small")}刷新数据</button>
</header>`;
}

function filterCards() {
  const field = body().querySelector<HTMLInputElement>("[data-admin-local-filter]");
  const term = field?.value.trim().toLowerCase();
  for (const card of body().children) {
    if (card.matches(".kvl-admin-card, .kvl-admin-product")) {
      show(card, !term || card.textContent.toLowerCase().includes(term));
    }
  }
}
