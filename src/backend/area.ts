import type { Entries } from "../shell/entries";
import type { Action } from "./actions";

/** What a folder of the app gives to the whole. Its `.html` files are part of the page by lying there. */
export interface Area {
  /** Its screens begin to listen. */
  start?: () => void;
  /** Its controls that change something on the server */
  actions?: Action[];
  /** Its pages that others open by name */
  entries?: Entries;
  /** What it shows to a user is read at every synchronisation. A failure is told. */
  read?: () => Promise<unknown>;
  /** The same for what visitors see too */
  readPublic?: () => Promise<unknown>;
  /** The little that tells of what others have done meanwhile; read often, and failing in silence. */
  readNews?: () => Promise<unknown>;
  /** Nothing that one user saw may reach the next. A `remote` forgets by itself. */
  forget?: () => void;
  /** The globals that it offers to the page or phone shell that holds the app. Inside the app nothing calls them. */
  host?: Record<string, unknown>;
  /** Its part of what hosts read as the platform's state */
  hostState?: () => Record<string, unknown>;
}
