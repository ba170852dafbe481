/** From when on the first version of everything configured holds: before any moment that a server may live in. */
export const FROM_THE_START = new Date("2025-01-01T00:00:00+08:00");

/** The first version of one configured thing; the console adds later ones. */
export interface FirstVersion {
  type: string;
  key?: string;
  data: unknown;
}
