import { byId } from "../common/dom";
import { openLayers } from "../shell/layers";
import type { View } from "../shell/views";
import { publisherPage } from "./publisher-page";

/** What the views of one kind remember, each for as long as it is on the way. Their controls ask for the shown one. */
export function viewStates<State>() {
  const states = new WeakMap<View, State>();
  const shown = () => {
    const view = publisherPage.shown();
    return view && states.get(view);
  };
  return {
    with(state: State, view: View): View {
      states.set(view, state);
      return view;
    },
    shown,
  };
}

/** After a wait: the user is still on this view, or in a dialog of it. */
export function isInFront(view: View | undefined): boolean {
  const pages = openLayers().filter((layer) => !layer.matches(".dialog, .sheet"));
  return publisherPage.shown() === view && pages.pop() === byId("publisherPage");
}
