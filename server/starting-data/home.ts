/*
 * Offers the first home configuration, unchanged from the rules, as a starting version.
 */
import { firstHomeConfiguration } from "../../rules/home";
import type { FirstVersion } from "./first-versions";

export const home: FirstVersion[] = [{ type: "home_configuration", data: firstHomeConfiguration }];
