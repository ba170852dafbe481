/**
 * The locks that belong to no row. A key keeps its number: while a release is being replaced, the instances of both
 * must wait for each other.
 */
export const advisoryLocks = {
  migrating: 7_264_001,
  fillingSample: 7_264_002,
  /** Taken together with the month as a second number. */
  month: 7_264_003,
  tidyingBoards: 7_264_004,
  deletingAccount: 7_264_010,
  bindingInviter: 7_264_020,
};
