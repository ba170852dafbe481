// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Area } from "../client/area";
import { destinations } from "./destinations";

test("each notice leads to a page that some area opens", () => {
  // Eager loading imports the area modules at once, so a new area is covered without a change
  // here.
  const files = import.meta.glob<Record<string, Area>>("../*/area.ts", { eager: true });
  const areas = Object.values(files).flatMap((file) => Object.values(file));
  const entries = new Set(areas.flatMap(({ entries = {} }) => Object.keys(entries)));
  // Destinations that are null add no name.
  const names = Object.values(destinations).flatMap((page) => page?.entry ?? []);
  // Comparing the leftovers with an empty list makes a failure print the missing names.
  expect(names.filter((name) => !entries.has(name))).toEqual([]);
});
