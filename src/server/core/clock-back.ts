/** Less is a correction by some seconds. */
const MIN_MS = 30_000;

/**
 * Answers at each look by how much the clock was set back since the last one, else 0. A computer that has just started
 * may be hours ahead for a moment, and whatever was put off by a minute then would come hours late.
 */
export function clockBack(): () => number {
  let lookedAt = 0;
  return () => {
    const back = lookedAt - Date.now();
    lookedAt = Date.now();
    return back > MIN_MS ? back : 0;
  };
}
