type Place = "localStorage" | "sessionStorage";

/*
 * Storage may be full or refused: then a preference lasts as long as the page. Where it is refused, a browser throws
 * as soon as it is named.
 */
export function readStored(key: string, place: Place = "localStorage"): string | null {
  try {
    return window[place].getItem(key);
  } catch {
    return null;
  }
}

export function store(key: string, value: string | null, place: Place = "localStorage") {
  try {
    if (value === null) window[place].removeItem(key);
    else window[place].setItem(key, value);
  } catch {
    // A preference that cannot be stored lasts as long as the page.
  }
}

export function readStoredJson(key: string, place: Place = "localStorage"): unknown {
  try {
    return JSON.parse(readStored(key, place) ?? "null");
  } catch {
    return null;
  }
}
