import { api } from "./api";
import { remote } from "./remote";

/** The accounts to which the user's money can be paid out */
export const bindings = remote(async () => (await api("GET /profile/bindings")).items, []);
