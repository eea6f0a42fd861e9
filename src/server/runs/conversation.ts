import type { Database } from '../core/database';
import { automationOf } from './automation-terms';
import type { RunRow } from './run';

type Seat = Pick<RunRow, 'room_id' | 'agent_id'>;

/** A run of an automation with a conversation of its own, which is no part of the agent's. */
export const IS_APART = "ifnull(details ->> '$.automation.isApart', 0)";

/** When the agent's present conversation began. */
const BEGAN = `ifnull((SELECT max(started_at) FROM runs
  WHERE room_id = @room_id AND agent_id = @agent_id AND session_id = '' AND ${IS_APART} = 0), 0)`;

export const conversationBegan = (db: Database, { room_id, agent_id }: Seat): number =>
  db.prepare<[object], number>(`SELECT ${BEGAN}`).pluck().get({ room_id, agent_id })!;

/** A name for the conversation in which a run goes on: that of the run that began it. One that is apart goes on after an approval. */
export function conversationIdOf(db: Database, run: RunRow): string {
  const { id, room_id, agent_id } = run;
  const terms = automationOf(run);
  if (terms?.isApart) return terms.runId;
  const first = db
    .prepare<string[], string>(
      `SELECT id FROM runs WHERE room_id = ? AND agent_id = ? AND session_id = '' AND ${IS_APART} = 0
         AND rowid <= (SELECT rowid FROM runs WHERE id = ?) ORDER BY rowid DESC LIMIT 1`,
    )
    .pluck()
    .get(room_id, agent_id, id);
  return first ?? `${room_id}/${agent_id}`;
}

/** Whether all these runs belong to the conversation in which a run goes on, and to its part since a time. */
export const areOfConversation = (db: Database, run: RunRow, runIds: string[], since = 0): boolean =>
  db
    .prepare<[object], number>(
      `SELECT count(*) FROM runs WHERE id IN (SELECT value FROM json_each(@runIds)) AND id <> @id
         AND room_id = @room_id AND agent_id = @agent_id AND ${IS_APART} = 0
         AND started_at >= max(@since, ${BEGAN})`,
    )
    .pluck()
    .get({ id: run.id, room_id: run.room_id, agent_id: run.agent_id, since, runIds: JSON.stringify(runIds) }) ===
  runIds.length;

/** The run that went before in the agent's conversation. */
export const runBefore = (db: Database, { id, room_id, agent_id }: RunRow): RunRow | undefined =>
  db
    .prepare<string[], RunRow>(
      `SELECT * FROM runs WHERE room_id = ? AND agent_id = ? AND rowid < (SELECT rowid FROM runs WHERE id = ?)
         AND ${IS_APART} = 0 ORDER BY rowid DESC LIMIT 1`,
    )
    .get(room_id, agent_id, id);

/**
 * The runs that the agent has had apart since it last read a message in its own conversation, oldest first. A command of
 * its tool brings no news along.
 */
export const runsApartSince = (db: Database, run: RunRow, unheard: RunRow[]): RunRow[] =>
  db
    .prepare<[object], RunRow>(
      `SELECT * FROM runs WHERE room_id = @room_id AND agent_id = @agent_id AND ${IS_APART} = 1 AND ended_at IS NOT NULL
         AND started_at > ifnull((SELECT max(started_at) FROM runs WHERE room_id = @room_id AND agent_id = @agent_id
           AND ${IS_APART} = 0 AND id NOT IN (SELECT value FROM json_each(@others)) AND prompt NOT GLOB '/[a-z]*'), 0)
       ORDER BY started_at, rowid`,
    )
    .all({
      room_id: run.room_id,
      agent_id: run.agent_id,
      others: JSON.stringify([run, ...unheard].map(({ id }) => id)),
    });

/** Keeps the tool's conversation with a run that has one of its own. */
export const saveConversation = (db: Database, runId: string, sessionId: string) =>
  db.prepare('UPDATE runs SET session_id = ? WHERE id = ?').run(sessionId, runId);
