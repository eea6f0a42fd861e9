import type { SavedAnswers } from './saved-answers';

/** Somebody may have to wait for their line that long. */
export const KEPT_MS = 60 * 60_000;
/** Of all answers together. That of a long swarm has some megabytes. */
const MAX_LENGTH = 16 * 1024 * 1024;

/** As it was sent: a later look at the same records would need the rights of that time. Undefined without content. */
type Answer = string | Buffer | undefined;

export type Once = (key: string, work: () => Promise<Answer>) => Promise<Answer>;

/**
 * Whoever loses their line before the answer can't know whether a request was carried out, and sends it again under the
 * same id. They get the first one's answer, so that nothing is there twice. What failed is tried anew.
 */
export function createOnce(saved: SavedAnswers): Once {
  const underWay = new Map<string, Promise<Answer>>();
  /** The oldest first. */
  const done = new Map<string, { answer: Answer; at: number }>();
  let held = 0;
  const sizeOf = (key: string, answer: Answer) => key.length + (answer?.length ?? 0);

  function keep(key: string, answer: Answer): void {
    saved.save(key, answer);
    done.set(key, { answer, at: Date.now() });
    held += sizeOf(key, answer);
    for (const [old, { answer, at }] of done) {
      if (held <= MAX_LENGTH && at > Date.now() - KEPT_MS) break;
      held -= sizeOf(old, answer);
      done.delete(old);
    }
  }

  return async function once(key, work): Promise<Answer> {
    const known = done.get(key);
    if (known) return known.answer;
    // It may be given up because its sender is gone.
    if (underWay.has(key)) return underWay.get(key)!.catch(() => once(key, work));
    const ofBefore = saved.read(key);
    if (ofBefore !== undefined) return ofBefore || undefined;
    const answer = work();
    underWay.set(key, answer);
    try {
      keep(key, await answer);
    } finally {
      underWay.delete(key);
    }
    return answer;
  };
}
