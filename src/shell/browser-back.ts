import { handleAndroidBack } from "./back-button";
import { drawsItself } from "./redraw";
import { stepsToTabs } from "./views";

/**
 * The browser's back button and Escape do what the phone's does. For that the browser's history gets an entry for
 * each step away from the tabs, made while the press that opened it still counts: browsers skip all others.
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
    if (handleAndroidBack()) addEntries();
    // The entry was of something that the user has closed on the screen.
    else history.back();
  });

  document.addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Escape" && !isComposing) handleAndroidBack();
  });
}

const depthInHistory = (): number => history.state?.depth ?? 0;

/** The gate is where the app begins for a visitor: there is nothing of ours behind it. */
const isAtGate = () => stepsToTabs() === 1 && document.querySelector(".kvl-auth-gate:not(.hidden)") !== null;
