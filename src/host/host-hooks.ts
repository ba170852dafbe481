import type { ApplicationRating } from "../tasks/ratings";

/** An example picture that a worker has opened. */
interface OpenedExample {
  taskIndex: number;
  taskNo: string;
  stepNo: number;
  openedAt: string;
  sourceType: "publisher-original";
}

/** The QR codes that a worker may see from now on, because of a sign-up. */
interface WantedQrCodes {
  taskIndex: number;
  taskNo: string;
  stepNos: number[];
  requestedAt: string;
  authorization: "registered";
}

declare global {
  /** What the page or phone shell that holds the app may define. */
  interface Window {
    korvelOnTaskExampleOpened?: (example: OpenedExample) => void;
    korvelRequestProtectedTaskContent?: (wanted: WantedQrCodes) => void;
    /** Only in the build without a server: a server keeps the ratings itself. */
    korvelOnRatingSubmitted?: (rating?: ApplicationRating) => void;
    /** Runs once, when the worker leaves the task detail. */
    korvelTaskDetailReturn?: (() => void) | null;
  }
}

/** Tells the host of something, as an event and through its hook. What fails there does not stop the app. */
export function tellHost<Detail>(event: string, detail: Detail, hook?: (detail: Detail) => void) {
  window.dispatchEvent(new CustomEvent(event, { detail }));
  if (typeof hook === "function") queueMicrotask(() => hook(detail));
}
