type Way = 'key' | 'menu';

const TWIN_MS = 250;

/**
 * One press of a shortcut can arrive twice: as a key press in the page and through a menu of the system. Answers
 * whether this arrival is the first of its press.
 */
export function createActOnce(now: () => number = Date.now): (action: string, way: Way) => boolean {
  let last: { action: string; way: Way; at: number } | null = null;
  return (action, way) => {
    const twin = last?.action === action && last.way !== way && now() - last.at < TWIN_MS;
    last = twin ? null : { action, way, at: now() };
    return !twin;
  };
}
