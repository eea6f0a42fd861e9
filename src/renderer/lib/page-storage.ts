/** The page's storage for what a view remembers. One that is closed reads as empty, one that is full keeps nothing new. */

/** "local" lasts and is shared by all windows; "session" belongs to one window and goes with it. */
type Area = 'local' | 'session';

const storage = (area: Area) => (area === 'local' ? localStorage : sessionStorage);

export function readStored(key: string, area: Area = 'local'): string | null {
  try {
    return storage(area).getItem(key);
  } catch {
    return null;
  }
}

/** False when it couldn't be stored. */
export function tryWriteStored(key: string, value: string, area: Area = 'local'): boolean {
  try {
    storage(area).setItem(key, value);
    return true;
  } catch {
    return false;
  }
}

/** For what may be lost: the view then opens with its defaults the next time. */
export function writeStored(key: string, value: string, area?: Area): void {
  tryWriteStored(key, value, area);
}

export function removeStored(key: string, area: Area = 'local'): void {
  try {
    storage(area).removeItem(key);
  } catch {
    // A closed storage holds nothing.
  }
}

/** All that is stored under names that begin like this. */
export function storedKeys(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return [];
  }
}

/** A JSON value in a stored text; null when there is none that can be read. */
export function parseJson(stored: string | null): unknown {
  try {
    return JSON.parse(stored ?? 'null');
  } catch {
    return null;
  }
}

/** A record in a stored text; null when there is none that can be read. */
export function parseRecord(stored: string | null): Record<string, unknown> | null {
  const value = parseJson(stored);
  return typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown> | null) : null;
}

/** A stored JSON value; null when there is none that can be read. */
export const readStoredJson = (key: string, area?: Area): unknown => parseJson(readStored(key, area));

/** A stored record; null when there is none that can be read. */
export const readStoredRecord = (key: string, area?: Area) => parseRecord(readStored(key, area));
