import { topLayer } from "../shell/layers";
import { currentTab } from "../shell/tabs";

/** A carousel's timer: calls `next` while the home screen is in front. The function it returns restarts the timer. */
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
