/*
 * Checks against the real catalogue how region texts are read and written back, and how the
 * toggles keep whole provinces and single cities apart.
 */
import { expect, test } from "vitest";
import { provinces } from "./provinces";
import { regionNames, selectionOf, toggleCity, toggleWhole } from "./regions";

test.each([
  ["深圳市、广州市、上海市", "上海市、广州市、深圳市"],
  ["江苏，上海; 广西", "上海市、江苏省、广西壮族自治区"],
  ["恩施 黔西南 火星", "恩施土家族苗族自治州、黔西南布依族苗族自治州"],
  ["吉林 海南", "吉林省、海南省"],
  ["广东、深圳", "广东省"],
])("%s reads as %s", (text, written) => {
  expect(regionNames(selectionOf(text))).toBe(written);
});

// Endings are dropped when short names are compared, so two full names with one stem could be
// mistaken for each other if exact names did not win.
test("every name of the catalogue reads back as itself", () => {
  const names = provinces.flatMap(({ name, cities }) => [name, ...cities]);
  expect(names.map((name) => regionNames(selectionOf(name)))).toEqual(names);
});

test("a province is whole or has single cities, never both", () => {
  const selection = selectionOf("海南省");
  const province = { name: "海南省", cities: ["海口市", "三亚市"] };
  toggleCity(selection, province, "三亚市");
  expect(regionNames(selection)).toBe("三亚市");
  toggleWhole(selection, province);
  toggleWhole(selection, province);
  expect(regionNames(selection)).toBe("");
});
