/** Somebody may have to wait for their line that long. */
const KEPT_MS = 60 * 60_000;
/** The answers aren't measured: each counts as its request and a record more. */
const MAX_BYTES = 2 * 1024 * 1024;
const RECORD_BYTES = 10_000;

interface Done {
  answer: Promise<unknown>;
  at: number;
  bytes: number;
}

/**
 * Whoever loses their line before the answer can't know whether a request was carried out, and sends it again under the
 * same id. They get the first one's answer, so that nothing is there twice. What failed is tried anew.
 */
export function createOnce() {
  /** The oldest first. */
  const done = new Map<string, Done>();
  let held = 0;

  function forget(id: string): void {
    held -= done.get(id)?.bytes ?? 0;
    done.delete(id);
  }

  return function once(id: string, bytes: number, work: () => unknown): Promise<unknown> {
    const known = done.get(id);
    // It may have been given up because its sender was gone.
    if (known) return known.answer.catch(() => once(id, bytes, work));
    const answer = (async () => work())();
    const entry = { answer, at: Date.now(), bytes: Math.min(bytes + RECORD_BYTES, MAX_BYTES / 2) };
    done.set(id, entry);
    held += entry.bytes;
    for (const [old, { at }] of done) {
      if (held <= MAX_BYTES && at > Date.now() - KEPT_MS) break;
      forget(old);
    }
    answer.catch(() => done.get(id) === entry && forget(id));
    return answer;
  };
}
