import { onInside } from "../common/dom";
import { showToast } from "./toast";

interface Way {
  /** The record to show. Without one the page opens at its beginning. */
  id?: string;
  /** Called on back, to return to the screen that opened the page. */
  returnTo?: () => void;
}

/** Pages that any area can open by name, without importing the area that owns them. */
export type Entries = Record<string, (way: Way) => unknown>;

let entries: Partial<Entries> = {};

export function startEntries(all: Entries) {
  entries = all;
  onInside(document.body, "click", "[data-mine-action]", ({ dataset }) =>
    openEntry(dataset.mineAction ?? ""),
  );
}

export function openEntry(name: string, way: Way = {}) {
  const open = entries[name];
  return open ? open(way) : showToast("该功能即将开放，敬请期待");
}
