/*
 * Lets a publisher pick an approved project name or put forward a new one, and hands the choice to
 * the callback given on opening. Typed text becomes `searched`, which is both the query of the
 * remote list and what the results are drawn from. There is one search and one callback for the
 * whole module, so each opening replaces the last. startNameLibrary has to run first, as it sets
 * up the drawing and the listeners.
 */
import { projectKey } from "../../rules/projects";
import { api } from "../client/api";
import { refresh, remote } from "../client/remote";
import { byId, icon, onInside } from "../common/dom";
import { draw } from "../common/draw";
import { html, type Markup } from "../common/markup";
import { onSearch } from "../common/search-field";
import { closeLayer, openLayer } from "../shell/layers";
import { whenRead } from "../shell/lists";
import { setOut } from "../shell/place";
import { drawsItself, redraw } from "../shell/redraw";
import type { PublishForm } from "./form";

/* One project is always written the same way: its name is picked from those that the platform has approved. */

type Choice = Pick<PublishForm, "bountyName" | "nameSource" | "nameId">;

let onChoice: (choice: Choice) => void = () => {};
let searched = "";
const SHORTEST_NAME = 2;
/**
 * Limits only what is drawn: add() looks for a match among all the names that came back.
 */
const MOST_SHOWN = 30;
let isTooShort = false;

const names = remote(
  async () => (await api("GET /project-names", { query: { search: searched } })).items,
  [],
);

const layer = () => byId("publisherNameLayer");
const field = () => byId<HTMLInputElement>("publisherNameSearch");

export function openNameLibrary(name: string, choose: typeof onChoice) {
  onChoice = choose;
  field().value = name;
  search(name);
  openLayer(layer());
  field().focus();
  field().select();
}

export function startNameLibrary() {
  drawsItself(layer(), () => draw(byId("publisherNameResults"), results()));
  onSearch(layer(), "#publisherNameSearch", (text) => text === searched || search(text));
  onInside(layer(), "click", "[data-project-name-close]", () => closeLayer(layer()));
  onInside(layer(), "click", "[data-project-name-add]", add);
  onInside(layer(), "click", "[data-project-name-id]", ({ dataset }) => {
    const known = names.value.find(({ id }) => id === dataset.projectNameId);
    if (known) choose(known.name, known.id);
  });
}

/**
 * add() waits for this, so that it looks for a match only after the search for its text has ended.
 */
let searching: Promise<unknown> = Promise.resolve();

function search(text: string) {
  searched = text;
  isTooShort = false;
  names.forget();
  if (text) searching = refresh(names);
}

/** If the library cannot be asked, the name goes as a new one: the server knows its own spelling. */
async function add() {
  const text = field().value.trim();
  if (text !== searched) search(text);
  // Spreading counts code points, not UTF-16 units: a single emoji such as 😀 has length 2 but
  // counts as 1 here, and is refused.
  isTooShort = [...text].length < SHORTEST_NAME;
  if (isTooShort) return redraw();
  const isStillWanted = setOut();
  await searching;
  // A search begun during the wait has changed `searched`, and the names then no longer belong to
  // this text.
  if (!isStillWanted() || text !== searched) return;
  // Names are compared by key, so another spelling with the same key takes the approved name and
  // id. Without a match the id stays undefined, and choose() passes the typed text on as "new".
  const known = names.value.find(({ name }) => projectKey(name) === projectKey(text));
  choose(known?.name ?? text, known?.id);
}

function choose(bountyName: string, nameId = "") {
  closeLayer(layer());
  onChoice({ bountyName, nameId, nameSource: nameId ? "approved" : "new" });
}

function results(): Markup {
  if (isTooShort)
    return html`<p class="empty" role="alert"><b>请输入完整项目名称</b>名称至少需要${SHORTEST_NAME}个字符。</p>`;
  if (!searched) {
    return html`<p class="empty"><b>输入名称后再匹配</b>未输入时不展示名称库内容；请输入APP名称或项目名称。</p>`;
  }
  return whenRead(names, () =>
    names.value.length > 0
      ? html`<section class="card rows">${names.value.slice(0, MOST_SHOWN).map(approvedName)}</section>`
      : html`<div class="empty"><b>名称库中没有找到“${searched}”</b>确认名称准确后，可提交为新名称。<p><button type="button" class="btn soft" data-project-name-add>新增“${searched}”</button></p></div>`,
  );
}

const approvedName = ({ id, name }: (typeof names.value)[number]) =>
  html`<button type="button" class="row" data-project-name-id="${id}">${[
    html`<span><b>${name}</b><small>名称库已审核，可直接使用</small></span>`,
    icon("next", "small"),
  ]}</button>`;
