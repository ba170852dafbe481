/** Storage may be full or switched off: then a preference lasts as long as the page. */
export function readStored(key: string, storage: Storage = localStorage): string | null {
  try {
    return storage.getItem(key);
  } catch {
    return null;
  }
}

export function store(key: string, value: string | null, storage: Storage = localStorage) {
  try {
    if (value === null) storage.removeItem(key);
    else storage.setItem(key, value);
  } catch {
    // see above
  }
}

export function readStoredJson(key: string, storage: Storage = localStorage): unknown {
  try {
    return JSON.parse(readStored(key, storage) ?? "null");
  } catch {
    return null;
  }
}
