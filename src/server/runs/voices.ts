import type { ChatMessage } from '../../common/chat';
import type { Database } from '../core/database';
import { IS_APART } from './conversation';
import { messageRow } from './messages';
import type { RunRow } from './run';

/** Somebody whose words an agent was given. */
export interface Voice {
  /** Empty for whoever isn't known. */
  personId: string;
  /** Whether it works by them, or only reads them. */
  isOrder: 0 | 1;
}

/** A text for an agent. Whoever writes one says whose words it holds, which are noted where it leaves for the agent. */
export interface AgentText {
  text: string;
  voices: Voice[];
}

/** What this server says itself. Names and titles are nobody's words. */
export const ownText = (said: unknown): AgentText => ({
  text: typeof said === 'string' ? said : said ? JSON.stringify(said) : '',
  voices: [],
});

export function joinTexts(parts: (AgentText | false | '' | undefined)[], between = '\n\n'): AgentText {
  const texts = parts.flatMap((part) => part || []).filter(({ text }) => text);
  return { text: texts.map(({ text }) => text).join(between), voices: texts.flatMap(({ voices }) => voices) };
}

const COLUMNS = 'person_id AS personId, is_order AS isOrder';

/** All whose words a run's agent has, from its prompt or from before in the same conversation. */
export const voicesOf = (db: Database, runId: string): Voice[] =>
  db.prepare<[string], Voice>(`SELECT ${COLUMNS} FROM voices WHERE run_id = ?`).all(runId);

/** The same for the conversation of a room's agent, with whoever chose another one for it. */
export const voicesIn = (db: Database, { id, room_id }: { id: string; room_id: string }): Voice[] =>
  db
    .prepare<[object], Voice>(
      `SELECT ${COLUMNS} FROM voices WHERE run_id = (
         SELECT id FROM runs WHERE room_id = @room_id AND agent_id = @id AND ${IS_APART} = 0
         ORDER BY started_at DESC, rowid DESC LIMIT 1)
       UNION SELECT session_by, 1 FROM seats WHERE id = @id AND session_by IS NOT NULL`,
    )
    .all({ id, room_id });

export function noteVoices(db: Database, { id }: RunRow, voices: Voice[]): void {
  db.prepare(
    `INSERT OR IGNORE INTO voices (run_id, person_id, is_order)
     SELECT runs.id, value ->> 'personId', value ->> 'isOrder' FROM runs, json_each(?) WHERE runs.id = ?`,
  ).run(JSON.stringify(voices), id);
}

/** What only reads them makes no orders of them. */
export const asRead = (voices: Pick<Voice, 'personId'>[]): Voice[] =>
  voices.map(({ personId }) => ({ personId, isOrder: 0 }));

/** Whose words a message holds. Those of an agent are of everybody whose words it had. */
export function voicesBehind(db: Database, { id, senderUserId }: ChatMessage): Voice[] {
  if (senderUserId) return [{ personId: senderUserId, isOrder: 1 }];
  return voicesOf(db, messageRow(db, id)?.run_id ?? '');
}
