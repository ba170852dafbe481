/*
 * Turns a text of region names into a Selection and back into a text. Reading splits the text,
 * looks up each word and then removes cities that a whole province covers; the toggles keep to the
 * same rule by changing the two sets in place. Writing walks through the catalogue, so its order
 * replaces that of the input and repeats vanish.
 */
import { provinces } from "./provinces";

export type Province = (typeof provinces)[number];

/** A province is chosen whole or by single cities, never both. A municipality is its own only city. */
export interface Selection {
  whole: Set<string>;
  cities: Set<string>;
}

const tokensOf = (text: string) => text.split(/[、,，;；\s]+/).filter(Boolean);

// The match that begins first is the longest ending.
const ending =
  /((壮族|回族|维吾尔)?自治区|特别行政区|(土家族苗族|苗族侗族|布依族苗族|哈尼族彝族|蒙古族藏族|藏族羌族|藏族|彝族|朝鲜族|蒙古|柯尔克孜|哈萨克)?自治州|林区|地区|省|市|盟|县)$/;

const baseName = (name: string) => name.replace(ending, "");

/** Short names are understood too: "上海、江苏". What names no region is left out. */
export function selectionOf(text: string): Selection {
  const selection: Selection = { whole: new Set(), cities: new Set() };
  const allCities = provinces.flatMap(({ cities }) => cities);
  function take(fits: (name: string) => boolean): boolean {
    // A province goes before a city with the same stem: 吉林 is read as 吉林省.
    const province = provinces.find(({ name }) => fits(name));
    const city = allCities.find(fits);
    if (province) selection.whole.add(province.name);
    else if (city) selection.cities.add(city);
    return Boolean(province ?? city);
  }
  for (const token of tokensOf(text)) {
    // The exact name is tried first; only then are the endings ignored on both sides, so that 深圳
    // finds 深圳市.
    if (!take((name) => name === token)) take((name) => baseName(name) === baseName(token));
  }
  // Waits for the last word, since a city may stand before its province: 深圳、广东 ends as 广东省 too.
  for (const province of provinces) if (selection.whole.has(province.name)) dropCities(selection, province);
  return selection;
}

export function regionNames({ whole, cities }: Selection): string {
  return provinces
    .flatMap((province) =>
      whole.has(province.name) ? [province.name] : province.cities.filter((city) => cities.has(city)),
    )
    .join("、");
}

/** "上海市、广州市等3个地区" */
export function regionsLabel(text: string): string {
  // Counts the words as written, without looking them up.
  const tokens = tokensOf(text);
  const first = tokens.slice(0, 2).join("、");
  return tokens.length > 2 ? `${first}等${tokens.length}个地区` : first || "不限地区";
}

export function toggleWhole(selection: Selection, province: Province) {
  dropCities(selection, province);
  // delete tells whether the name was there, so it is added only if it was not.
  if (!selection.whole.delete(province.name)) selection.whole.add(province.name);
}

export function toggleCity({ whole, cities }: Selection, province: Province, city: string) {
  // A city picked in a whole province replaces the province: the other cities are not added.
  whole.delete(province.name);
  if (!cities.delete(city)) cities.add(city);
}

function dropCities(selection: Selection, { cities }: Province) {
  for (const city of cities) selection.cities.delete(city);
}

export const isTouched = ({ whole, cities }: Selection, province: Province) =>
  whole.has(province.name) || province.cities.some((city) => cities.has(city));
