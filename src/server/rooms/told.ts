import type { Database } from '../core/database';
import { hashCode } from '../core/secrets';
import type { RunRow } from '../runs/run';

/** What an agent's conversation holds of what this server told it, so that nothing is told twice. */
export interface Told {
  /** Since when it holds that; 0 for a conversation that has yet to be told everything. */
  since: number;
  /** Whether it holds this, in these words. */
  has(what: string, words?: string): boolean;
  add(what: string, words?: string): void;
  /** These words, unless it holds them. */
  news(what: string, words: string): string | undefined;
}

/** Notes with each run what it is told. A run that is prepared once more, as after a restart, is told the same again. */
export function toldTo(db: Database, agentId: string, since: number, run: { started_at: number }): Told {
  if (!since) db.prepare('DELETE FROM told WHERE agent_id = ?').run(agentId);
  const rows = db
    .prepare<unknown[], [string, string]>('SELECT what, words FROM told WHERE agent_id = ? AND at < ?')
    .raw()
    .all(agentId, run.started_at);
  const save = db.prepare('REPLACE INTO told (agent_id, what, words, at) VALUES (?, ?, ?, ?)');
  return toldBy(new Map(rows), since, (what, words) => save.run(agentId, what, words, run.started_at));
}

/** Takes back what a run was told that its tool may never have taken in. */
export const untell = (db: Database, { agent_id, started_at }: RunRow) =>
  db.prepare('DELETE FROM told WHERE agent_id = ? AND at = ?').run(agent_id, started_at);

/** Once its tool has named the conversation, that holds the run's own message. */
export const noteRead = (db: Database, { id, agent_id, started_at }: RunRow) =>
  db
    .prepare('REPLACE INTO told (agent_id, what, words, at) VALUES (?, ?, ?, ?)')
    .run(agent_id, id, hashCode(''), started_at);

export const hasRead = (db: Database, { id, agent_id }: RunRow): boolean =>
  db.prepare('SELECT 1 FROM told WHERE agent_id = ? AND what = ?').get(agent_id, id) !== undefined;

/** For a conversation of which nobody goes on: what it is told counts only within one prompt. */
export const toldOnce = (): Told => toldBy(new Map(), 0);

function toldBy(held: Map<string, string>, since: number, save?: (what: string, words: string) => void): Told {
  const told: Told = {
    since,
    has: (what, words = '') => held.get(what) === hashCode(words),
    add(what, words = '') {
      held.set(what, hashCode(words));
      save?.(what, hashCode(words));
    },
    news(what, words) {
      if (told.has(what, words)) return undefined;
      told.add(what, words);
      return words;
    },
  };
  return told;
}
