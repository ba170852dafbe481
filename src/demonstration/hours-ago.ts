/*
 * Gives the moment a number of hours before now, as ISO text.
 */
import { addHours } from "../../rules/deadlines";

export const hoursAgo = (hours: number) => addHours(new Date(), -hours).toISOString();
