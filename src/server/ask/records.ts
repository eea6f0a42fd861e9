/** What the team has under way, waiting and behind it, from the tables of those who do it. */
import { notificationPreview } from '../../common/notification-preview';
import { personById } from '../accounts/people';
import type { Database } from '../core/database';
import { readAside } from '../core/read-aside';
import { maskSecrets } from '../masking/mask-secrets';
import type { Tag } from '../memory/tags';
import { requestOf } from '../room-agents/request';
import { runById } from '../runs/run';
import { IN_ROOMS } from './found';
import { type Reach, reachOf } from './reach';
import type { RecordKind, State } from './states';
import type { Span } from './time-span';

export interface WorkRecord {
  kind: RecordKind;
  id: string;
  state: State;
  /** Of what has failed once, how it stands now. */
  now: State;
  /** When it came to its state. */
  at: number;
  personId: string | null;
  place: Tag;
  /** Of how many runs of its session or automation it is the latest. */
  count: number;
}

interface Kind {
  kind: RecordKind;
  /** Whether a guest may read it, in their room. */
  isOfRooms?: true;
  /**
   * Gives id, state, at, began, personId and place. And what people open for it, whose runs count as one thing, and
   * whoever else may be meant as its doer.
   */
  select: string;
  /** The same for whatever has failed, also where that was made up for since. */
  failures?: string;
  /** How the thing `f.thing` stands now. */
  now?: string;
  /** What of it belongs among what the team has got done. */
  deeds?: string;
  /** By the id: title, text and address. */
  details: string;
  /** A better title, where there is one. */
  titleOf?(db: Database, id: string): string | undefined;
}

const stateBy = (column: string, states: Record<string, State>) =>
  `CASE ${column} ${Object.entries(states)
    .map(([theirs, state]) => `WHEN '${theirs}' THEN '${state}'`)
    .join(' ')} ELSE ${column} END`;

/** Those that Nuvra has opened. One that was merged into the branch of another is in once that is merged. */
const PULLS = `SELECT p.*, CASE p.state WHEN 'merged' THEN iif(into_.is_in = 0, 'part', 'done')
      ELSE ${stateBy('p.state', { open: 'review', closed: 'cancelled', reverted: 'undone' })} END AS stands,
    iif(p.state = 'open', opened_at, max(ended_at, ifnull(into_.at, 0))) AS at
  FROM pull_requests p LEFT JOIN (SELECT repo_url, head, max(state = 'merged') AS is_in,
      max(iif(state = 'merged', ended_at, 0)) AS at
    FROM pull_requests WHERE org_id = @orgId GROUP BY repo_url, head) into_
    ON into_.repo_url = p.repo_url AND into_.head = p.base
  WHERE p.org_id = @orgId`;

/** Where an issue or a swarm has ended, its pull request says how that stands. */
const withPull = (status: string, state: string) =>
  `iif(${status} IN ('done', 'cancelled', 'stopped'), ifnull(p.stands, ${state}), ${state})`;

const ISSUE_STATE = withPull('w.status', stateBy('w.status', { needs_input: 'waiting', in_review: 'review' }));
const ISSUE = `w.id AS thing, w.created_at AS began, w.creator_id AS personId, NULL AS otherId, 'shared' AS place`;

const pulls = (condition: string): Kind => ({
  kind: 'pull request',
  isOfRooms: true,
  select: `SELECT url AS id, url AS thing, stands AS state, at, opened_at AS began, person_id AS personId, NULL AS otherId,
      iif(origin = 'room', 'room:' || owner_id, 'shared') AS place
    FROM pulls p WHERE iif(origin = 'room', owner_id IN (SELECT value FROM json_each(@openRooms)), NOT @isOnlyRoom)
      AND ${condition}`,
  details: `SELECT title, '' AS text, iif(origin = 'issue', '/issues/' || owner_id || '/pr', url) AS href
    FROM pull_requests WHERE url = ?`,
});
const ALL_PULLS = pulls('1');

/** A run `r` whose call waits for a yes, or that has ended with a question or a plan and is its agent's last. */
const WAITS_FOR_PEOPLE = `(state = 'running' AND EXISTS (SELECT 1 FROM approvals WHERE room_id = r.room_id AND run_id = r.id
    AND status = 'pending')
  OR state = 'done' AND (SELECT asks FROM seats WHERE id = r.agent_id) > 0 AND NOT EXISTS (SELECT 1 FROM runs later
    WHERE later.room_id = r.room_id AND later.agent_id = r.agent_id AND later.started_at > r.started_at))`;
const RUN_STATE = `iif(is_undone, 'undone', iif(${WAITS_FOR_PEOPLE},
    -- In an archived session nobody answers any more.
    iif((SELECT status FROM rooms WHERE id = r.room_id) = 'archived', 'cancelled', 'waiting'),
    ${stateBy('state', { starting: 'running', aborted: 'cancelled' })}))`;

const AUTOMATION_STATE = stateBy('r.status', { completed: 'done', awaiting_approval: 'waiting' });

const KINDS: Kind[] = [
  {
    kind: 'issue',
    select: `SELECT w.id, ${ISSUE_STATE} AS state, max(ifnull(w.finished_at, w.updated_at), ifnull(p.at, 0)) AS at, ${ISSUE}
      FROM issues w LEFT JOIN pulls p ON p.url = w.pr_url WHERE w.org_id = @orgId`,
    failures: `SELECT w.id, 'failed' AS state, e.created_at AS at, ${ISSUE}
      FROM issues w JOIN issue_events e ON e.issue_id = w.id AND e.kind = 'failed' WHERE w.org_id = @orgId`,
    now: `SELECT ${ISSUE_STATE} FROM issues w LEFT JOIN pulls p ON p.url = w.pr_url WHERE w.id = f.thing`,
    details: `SELECT title, iif(status = 'failed', ifnull(error, writeup_md), ifnull(writeup_md, description)) AS text,
        '/issues/' || id AS href FROM issues WHERE id = ?`,
  },
  // That of an issue or a swarm stands for itself only where another one has followed it.
  pulls(`url NOT IN (SELECT pr_url FROM issues WHERE id = p.owner_id AND pr_url IS NOT NULL
      UNION ALL SELECT pr_url FROM swarms WHERE id = p.owner_id AND pr_url IS NOT NULL)`),
  {
    kind: 'swarm',
    select: `SELECT w.id, w.id AS thing, ${withPull(
      'w.status',
      stateBy('w.status', {
        planning: 'running',
        researching: 'running',
        building: 'running',
        awaiting_approval: 'waiting',
        paused: 'waiting',
        stopped: 'cancelled',
      }),
    )} AS state, max(ifnull(w.ended_at, w.updated_at), ifnull(p.at, 0)) AS at, w.created_at AS began,
        w.creator_id AS personId, w.runner_id AS otherId, 'shared' AS place
      FROM swarms w LEFT JOIN pulls p ON p.url = w.pr_url WHERE w.org_id = @orgId`,
    details: `SELECT title, ifnull(conclusion, goal) AS text, '/swarms/' || id AS href FROM swarms WHERE id = ?`,
  },
  {
    kind: 'agent run',
    isOfRooms: true,
    // One of which nothing was captured was off the record, or in a room that remembers nothing.
    select: `SELECT id, room_id AS thing, ${RUN_STATE} AS state, ifnull(ended_at, started_at) AS at, started_at AS began,
        person_id AS personId, agent_id AS otherId, 'room:' || room_id AS place, details ->> 'messageId' AS request
      FROM runs r WHERE org_id = @orgId AND +room_id ${IN_ROOMS}
        AND (EXISTS (SELECT 1 FROM captured_messages WHERE run_id = r.id) OR (state <> 'done'
          AND EXISTS (SELECT 1 FROM captured_messages WHERE message_id = r.details ->> 'messageId')))
        AND NOT EXISTS (SELECT 1 FROM automation_turns WHERE id = r.id)`,
    now: `SELECT ${RUN_STATE} FROM runs r WHERE room_id = f.thing AND agent_id = f.otherId ORDER BY started_at DESC LIMIT 1`,
    // To be asked something is no work, unless it came to changes.
    deeds: `(NOT EXISTS (SELECT 1 FROM captured_messages WHERE message_id = work.request AND only_asks = 1)
      OR EXISTS (SELECT 1 FROM edits WHERE run_id = work.id))`,
    details: `SELECT prompt AS title, (SELECT m.body ->> 'content' FROM captured_messages c JOIN messages m ON m.id = c.message_id
          WHERE c.run_id = r.id ORDER BY c.ts DESC LIMIT 1) AS text,
        '/room/' || room_id || ifnull('?message=' || (SELECT message_id FROM captured_messages
          WHERE run_id = r.id ORDER BY ts DESC LIMIT 1), '') AS href FROM runs r WHERE id = ?`,
    // Its prompt may be a mere "Go on".
    titleOf(db, id) {
      const run = runById(db, id);
      return run && requestOf(db, run);
    },
  },
  {
    kind: 'automation',
    select: `SELECT r.id, a.id AS thing, ${AUTOMATION_STATE} AS state, ifnull(r.finished_at, r.created_at) AS at,
        r.created_at AS began, a.owner_id AS personId, NULL AS otherId, ifnull('room:' || r.room_id, 'shared') AS place
      FROM automation_runs r JOIN automations a ON a.id = r.automation_id
      WHERE r.org_id = @orgId AND (r.status <> 'completed' OR r.turn_id IS NOT NULL) AND a.is_deleted = 0
        AND (r.room_id IS NULL OR +r.room_id ${IN_ROOMS})`,
    now: `SELECT ${AUTOMATION_STATE} FROM automation_runs r WHERE automation_id = f.thing ORDER BY seq DESC LIMIT 1`,
    details: `SELECT a.name AS title, ifnull(r.summary, r.error) AS text,
        '/automations/' || a.id || '?tab=runs&run=' || r.id AS href
      FROM automation_runs r JOIN automations a ON a.id = r.automation_id WHERE r.id = ?`,
  },
];

export interface RecordFilter {
  /** Pull requests that are asked for alone are all there, also those of issues and swarms. */
  kinds?: RecordKind[];
  states: State[];
  /** In which they came to their state. */
  span?: Span;
  /** Whether what began in the span counts too. */
  orBegan?: boolean;
  /** Only what somebody has got done, and not what an agent has answered. */
  isDeed?: boolean;
  /** Of people, or of a session's agents. */
  personIds?: string[];
  /** Each session and automation once, with its latest run. */
  isOnce?: boolean;
}

/** The newest first. */
export async function recordsIn(
  db: Database,
  reach: Reach,
  { kinds, states, span, orBegan = false, isDeed = false, personIds, isOnce = false }: RecordFilter,
): Promise<WorkRecord[]> {
  const params = {
    orgId: reach.orgId,
    rooms: JSON.stringify(reach.chatRooms),
    openRooms: JSON.stringify(reach.rooms),
    isOnlyRoom: +reach.isOnlyRoom,
    states: JSON.stringify(states),
    personIds: JSON.stringify(personIds ?? []),
    ...span,
  };
  // What began in the span came to its state in it or later, so that either way the index by time leaves out the older.
  const inSpan = span ? `at >= @from AND (at < @to ${orBegan ? 'OR (began >= @from AND began < @to)' : ''})` : '1';
  const isOfThem = (column: string) => `${column} IN (SELECT value FROM json_each(@personIds))`;
  const asked = kinds?.length === 1 && kinds[0] === 'pull request' ? [ALL_PULLS] : KINDS;
  // Whatever failed in a time, and not only what still is so.
  const isOfPast = span !== undefined && states.includes('failed') && states.length === 1;
  const lists = asked
    .filter(({ kind, isOfRooms }) => (kinds?.includes(kind) ?? true) && (isOfRooms || !reach.isOnlyRoom))
    .map(async ({ kind, select, failures = select, deeds = '1', now = 'f.state' }) => {
      const rows = await readAside<Omit<WorkRecord, 'kind'>>(
        db,
        `WITH pulls AS (${PULLS}) SELECT id, state, at, personId, place, count, ${isOfPast ? `(${now})` : 'state'} AS now
         FROM (SELECT id, thing, state, max(at) AS at, personId, otherId, place, count(*) AS count
           FROM (${isOfPast ? failures : select}) work
           WHERE state IN (SELECT value FROM json_each(@states)) AND ${inSpan} AND ${isDeed ? deeds : '1'}
             AND ${personIds ? `(${isOfThem('personId')} OR ${isOfThem('otherId')})` : '1'}
           GROUP BY ${isOnce ? 'thing' : 'id'}) f`,
        params,
      );
      return rows.map((row) => ({ ...row, kind }));
    });
  const found = (await Promise.all(lists)).flat().sort((a, b) => b.at - a.at);
  // Reading takes its time, in which the asker may have lost a session.
  const reachNow = reachOf(db, reach, reach.roomId);
  return found.filter(({ place }) => reachNow.reads(place));
}

const MAX_READ = 2000;
const [MAX_TITLE, MAX_TEXT] = [120, 500];

export interface Described {
  title: string;
  /** How it ended, or what it was about. */
  text: string;
  href: string;
  who?: string;
}

/** Undefined where it was deleted meanwhile. */
export function describe(db: Database, { kind, id, personId }: WorkRecord): Described | undefined {
  const { details, titleOf } = KINDS.find((each) => each.kind === kind)!;
  const found = db.prepare<[string], { title: string; text: string | null; href: string }>(details).get(id);
  if (!found) return undefined;
  const shown = (text: string, max: number) => notificationPreview(maskSecrets(text.slice(0, MAX_READ)), max);
  return {
    title: shown(titleOf?.(db, id) ?? found.title, MAX_TITLE) || kind,
    text: shown(found.text ?? '', MAX_TEXT),
    href: found.href,
    who: personById(db, personId ?? '')?.name,
  };
}
