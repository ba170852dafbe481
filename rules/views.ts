/** The tasks that a worker has looked at are listed so long, and so many of them. */
export const VIEW_DAYS = 7;
export const VIEWS_SHOWN = 100;
