import type { Database, Schema } from './database';
import { hashCode, type Secrets } from './secrets';

export const SAVED_ANSWERS: Schema = {
  name: 'answers',
  migrations: [
    `CREATE TABLE saved_answers (request TEXT PRIMARY KEY, answer TEXT NOT NULL, at INTEGER NOT NULL) WITHOUT ROWID;
     CREATE INDEX saved_answers_by_time ON saved_answers (at)`,
  ],
};

/** Of one answer. To store the few longer ones would take others' time. */
const MAX_LENGTH = 32_000;

export interface SavedAnswers {
  /** Undefined for an unknown request, "" for an answer without content. */
  read(request: string): string | undefined;
  /** Soon, when the answer is on its way. */
  save(request: string, answer?: string | Buffer): void;
}

/** Answers that outlast a restart, which itself cuts the lines of all who wait for one. Some hold keys. */
export function openSavedAnswers(db: Database, secrets: Secrets, keptMs: number): SavedAnswers {
  const oldest = () => Date.now() - keptMs;
  let waiting: [request: string, answer: string][] = [];

  function write(): void {
    const answers = waiting;
    waiting = [];
    if (!db.open) return;
    try {
      const put = db.prepare('REPLACE INTO saved_answers (request, answer, at) VALUES (?, ?, ?)');
      db.transaction(() => {
        db.prepare('DELETE FROM saved_answers WHERE at < ?').run(oldest());
        for (const [request, answer] of answers) put.run(hashCode(request), secrets.seal(answer), Date.now());
      })();
    } catch (error) {
      // Only a restart would miss them.
      console.error('[server] saved answers', error);
    }
  }

  return {
    read(request) {
      const sealed = db
        .prepare<unknown[], string>('SELECT answer FROM saved_answers WHERE request = ? AND at >= ?')
        .pluck()
        .get(hashCode(request), oldest());
      return (sealed && secrets.open(sealed)) ?? undefined;
    },
    save(request, answer = '') {
      if (answer.length <= MAX_LENGTH && waiting.push([request, String(answer)]) === 1) setImmediate(write);
    },
  };
}
