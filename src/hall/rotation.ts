import { topLayer } from "../shell/layers";
import { currentTab } from "../shell/tabs";

/** Turns something on again and again while the home screen is in front. The result begins the period anew. */
export function startRotation(everyMs: number, next: () => void): () => void {
  let timer = 0;
  const restart = () => {
    clearInterval(timer);
    if (!document.hidden) timer = window.setInterval(() => isHomeInFront() && next(), everyMs);
  };
  document.addEventListener("visibilitychange", restart);
  restart();
  return restart;
}

const isHomeInFront = () => currentTab() === "home" && !topLayer();
