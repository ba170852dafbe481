import { leaveLayer } from "./back-button";
import { drawsItself } from "./redraw";
import { stepsToTabs } from "./views";

/**
 * Makes the browser's back button and Escape act like the phone's. Each open layer gets a history entry, pushed
 * during the user's gesture, because browsers skip entries that were made without one.
 */
export function startBrowserBack() {
  let depth = depthInHistory();

  const addEntries = () => {
    while (depth < stepsToTabs() && !isAtGate()) history.pushState({ depth: ++depth }, "");
  };
  drawsItself(document.body, addEntries);

  addEventListener("popstate", () => {
    const wentBack = depthInHistory() < depth;
    depth = depthInHistory();
    if (!wentBack) return;
    if (leaveLayer()) addEntries();
    // This history entry belongs to a layer that was already closed on the screen.
    else history.back();
  });

  document.addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Escape" && !isComposing) leaveLayer();
  });
}

const depthInHistory = (): number => history.state?.depth ?? 0;

/** At the sign-in screen, back leaves the app. */
const isAtGate = () => stepsToTabs() === 1 && document.querySelector(".kvl-auth-gate:not(.hidden)") !== null;
