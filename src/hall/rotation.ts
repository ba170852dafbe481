import { topLayer } from "../shell/layers";
import { currentTab } from "../shell/tabs";

/**
 * A carousel's timer: calls `next` while the home screen is in front, unless the user wants less motion. The function
 * it returns restarts the timer.
 */
export function startRotation(everyMs: number, next: () => void): () => void {
  let timer = 0;
  const restart = () => {
    clearInterval(timer);
    if (!document.hidden)
      timer = window.setInterval(() => isHomeInFront() && !wantsLessMotion() && next(), everyMs);
  };
  document.addEventListener("visibilitychange", restart);
  restart();
  return restart;
}

const wantsLessMotion = () => matchMedia("(prefers-reduced-motion: reduce)").matches;
const isHomeInFront = () => currentTab() === "home" && !topLayer();
