import { onInside } from "../common/dom";
import { showToast } from "./toast";

/** Pages that any area may lead to by name, without knowing whose they are. */
export type Entries = Record<string, (returnTo?: () => void) => unknown>;

let entries: Partial<Entries> = {};

export function startEntries(all: Entries) {
  entries = all;
  onInside(document.body, "click", "[data-mine-action]", ({ dataset }) =>
    openEntry(dataset.mineAction ?? ""),
  );
}

/** `returnTo` brings the user back to where the way began. */
export function openEntry(name: string, returnTo?: () => void) {
  const open = entries[name];
  return open ? open(returnTo) : showToast("该功能即将开放，敬请期待");
}
