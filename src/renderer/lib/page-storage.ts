/** The page's storage for what a view remembers. One that is closed reads as empty, one that is full keeps nothing new. */

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function writeStored(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // The view opens with its defaults the next time.
  }
}

/** A stored record; null when there is none that can be read. */
export function readStoredRecord(key: string): Record<string, unknown> | null {
  try {
    const stored: unknown = JSON.parse(readStored(key) ?? 'null');
    return typeof stored === 'object' && !Array.isArray(stored) ? (stored as Record<string, unknown> | null) : null;
  } catch {
    return null;
  }
}
