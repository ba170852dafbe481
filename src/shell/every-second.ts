import { isShown } from "../common/dom";

/** For countdowns: runs each second while the screen is shown. It writes a few texts and redraws nothing. */
export function everySecond(screen: HTMLElement, tick: () => void) {
  setInterval(() => !document.hidden && isShown(screen) && tick(), 1000);
}
