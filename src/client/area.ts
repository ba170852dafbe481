import type { Entries } from "../shell/entries";

/** What a folder of the app registers in `main.ts`. Its `.html` files are included in the page automatically. */
export interface Area {
  /** Adds its screens' listeners. */
  start?: () => void;
  /** Its controls that change something on the server */
  actions?: Action[];
  /** Its pages that others open by name */
  entries?: Entries;
  /** What it shows to a user is read at every synchronisation. A failure is told. */
  read?: () => Promise<unknown>;
  /** The same for what visitors see too */
  readPublic?: () => Promise<unknown>;
  /** A light poll for badges and news: runs every 30 seconds, and its errors are not shown. */
  readNews?: () => Promise<unknown>;
  /** Clears its state at sign-out. A `remote` clears itself. */
  forget?: () => void;
  /** The globals that it offers to the page or phone shell that holds the app. Inside the app nothing calls them. */
  host?: Record<string, unknown>;
  /** Its part of what hosts read as the platform's state */
  hostState?: () => Record<string, unknown>;
}

/** A control that changes something on the server. */
export interface Action {
  /** Selector of the control; for a `submit` that of the form. */
  control: string;
  on?: "click" | "submit" | "change";
  /** When this gives false, the row is skipped and the event goes on to the screen. */
  when?: (control: HTMLElement) => boolean;
  run: (control: HTMLElement) => unknown;
}
