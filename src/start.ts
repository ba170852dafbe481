/*
 * Brings the app up in a fixed order: shared input and shell behaviour, then the areas, then the
 * first drawing and the synchronisation. An area takes part through optional members, and its
 * `start`, `entries` and `actions` are collected here from the list the caller passes in.
 */
import { startActions } from "./client/actions";
import type { Area } from "./client/area";
import { readFirst, startSynchronisation, syncAll } from "./client/synchronise";
import { byId, onInside } from "./common/dom";
import { followInputMethod } from "./common/draw";
import { followNumberFields, followPhoneFields } from "./common/typed-amounts";
import { publishHostInterface } from "./host/host-interface";
import { tellArrival } from "./shell/arrival";
import { rememberBlankPage } from "./shell/blank-page";
import { startBrowserBack } from "./shell/browser-back";
import { startDialogs } from "./shell/dialog";
import { startEntries } from "./shell/entries";
import { startFieldFaults } from "./shell/field-fault";
import { startLists } from "./shell/lists";
import { startPictureForms } from "./shell/picture-form";
import { startPictureViewer } from "./shell/picture-viewer";
import { startAvatars } from "./shell/pictures";
import { startPreview } from "./shell/preview";
import { redraw } from "./shell/redraw";
import { followTaps } from "./shell/second-tap";
import { servicePage } from "./shell/service-page";
import { startTabs } from "./shell/tabs";

/** Starts the frame, then the areas in it. What they show is asked for before: an old phone is busy until it comes. */
export function startApp(areas: Area[]) {
  // In the demonstration nothing answers until its area has started.
  if (!__DEMONSTRATION__) readFirst(areas);
  followInputMethod();
  followNumberFields();
  followPhoneFields();
  followTaps();
  startPreview();
  startTabs();
  startLists();
  startDialogs();
  startPictureViewer();
  startAvatars();
  startPictureForms();
  startBrowserBack();
  servicePage.start();
  onInside(byId("kvlRealServicePage"), "click", "[data-real-refresh]", syncAll);

  // An area without `start` is passed over. The areas start one after another in the order of the
  // list, and a promise returned by one is not awaited.
  for (const area of areas) area.start?.();
  // Entries of all areas form one table, where a later area replaces an equal key of an earlier
  // one. Areas without entries give undefined, which `Object.assign` skips.
  startEntries(Object.assign({}, ...areas.map(({ entries }) => entries)));
  startActions(areas.flatMap(({ actions = [] }) => actions));
  startFieldFaults();
  publishHostInterface(areas);

  rememberBlankPage();
  // Comes after the areas have started, so what they set up in `start` is in place for this
  // drawing.
  redraw();
  startSynchronisation();
  if (__DEMONSTRATION__) readFirst(areas);
  tellArrival();
}
