/** What was finished in a span, from the tables of those who did it. */
import { notificationPreview } from '../../common/notification-preview';
import type { Database } from '../core/database';
import { maskSecrets } from '../masking/mask-secrets';
import type { Tag } from '../memory/tags';
import { requestOf } from '../room-agents/request';
import { runById } from '../runs/run';
import { IN_ROOMS } from './found';
import type { Reach } from './reach';
import type { Span } from './time-span';

export interface Finished {
  id: string;
  label: string;
  title: string;
  /** How it ended, or what it was about. */
  text: string;
  href: string;
  at: number;
  personId: string | null;
  who: string | null;
  place: Tag;
}

interface Kind {
  label: string;
  /** What the digest counts. */
  nouns: [one: string, many: string];
  /** Whether a guest may read it, in their room. */
  isOfRooms?: true;
  /** Gives id, title, text, href, at, personId and place. */
  select: string;
  /** A better title, where there is one. */
  titleOf?(db: Database, id: string): string | undefined;
}

const issuesThatAre = (status: string, page: string) =>
  `SELECT id, title, ifnull(writeup_md, description) AS text, '/issues/' || id || '${page}' AS href, finished_at AS at,
     creator_id AS personId, 'shared' AS place FROM issues WHERE org_id = @orgId AND status = '${status}'`;

/** The weightiest first. */
const KINDS: Kind[] = [
  { label: 'Issue done', nouns: ['issue done', 'issues done'], select: issuesThatAre('done', '') },
  {
    label: 'Pull request',
    nouns: ['pull request ready for review', 'pull requests ready for review'],
    select: `${issuesThatAre('in_review', '/pr')} AND pr_url IS NOT NULL`,
  },
  {
    label: 'Swarm',
    nouns: ['swarm finished', 'swarms finished'],
    select: `SELECT id, title, ifnull(conclusion, goal) AS text, '/swarms/' || id AS href, ended_at AS at,
      creator_id AS personId, 'shared' AS place FROM swarms WHERE org_id = @orgId AND status = 'done'`,
  },
  {
    label: 'Agent run',
    nouns: ['agent run finished', 'agent runs finished'],
    isOfRooms: true,
    // Its prompt may be a mere "Go on".
    titleOf: (db, id) => requestOf(db, runById(db, id)!)?.slice(0, MAX_READ),
    // One whose reply wasn't captured was off the record, or in a room that remembers nothing.
    select: `SELECT id, prompt AS title, '/room/' || room_id AS href, ended_at AS at, person_id AS personId,
        'room:' || room_id AS place,
        (SELECT m.body ->> 'content' FROM captured_messages c JOIN messages m ON m.id = c.message_id
         WHERE c.run_id = r.id ORDER BY c.ts DESC LIMIT 1) AS text
      FROM runs r WHERE org_id = @orgId AND state = 'done' AND room_id ${IN_ROOMS}
        AND EXISTS (SELECT 1 FROM captured_messages WHERE run_id = r.id)
        AND NOT EXISTS (SELECT 1 FROM automation_turns WHERE id = r.id)`,
  },
  {
    label: 'Automation',
    nouns: ['automation run completed', 'automation runs completed'],
    select: `SELECT r.id, a.name AS title, r.summary AS text, '/automations/' || a.id || '?tab=runs&run=' || r.id AS href,
        r.finished_at AS at, NULL AS personId, ifnull('room:' || r.room_id, 'shared') AS place
      FROM automation_runs r JOIN automations a ON a.id = r.automation_id
      WHERE r.org_id = @orgId AND r.status = 'completed' AND r.turn_id IS NOT NULL AND a.is_deleted = 0
        AND (r.room_id IS NULL OR r.room_id ${IN_ROOMS})`,
  },
];

const MAX_READ = 2000;
const [MAX_TITLE, MAX_TEXT] = [120, 500];
const IN_SPAN = 'at >= @from AND at < @to';

const kindsFor = ({ isOnlyRoom }: Reach) => KINDS.filter(({ isOfRooms }) => isOfRooms || !isOnlyRoom);
const paramsOf = ({ orgId, chatRooms }: Reach, span: Span) => ({ orgId, rooms: JSON.stringify(chatRooms), ...span });

/** Of each kind the newest. */
export const finishedIn = (db: Database, reach: Reach, span: Span, limit: number): Finished[] =>
  kindsFor(reach).flatMap(({ label, select, titleOf }) =>
    db
      .prepare<unknown[], Omit<Finished, 'label'>>(
        `SELECT f.id, substr(title, 1, ${MAX_READ}) AS title, substr(ifnull(text, ''), 1, ${MAX_READ}) AS text, href, at,
           personId, place, p.name AS who
         FROM (SELECT * FROM (${select}) WHERE ${IN_SPAN} ORDER BY at DESC LIMIT @limit) f
         LEFT JOIN people p ON p.id = personId ORDER BY at DESC`,
      )
      .all({ ...paramsOf(reach, span), limit })
      .map((row) => ({
        ...row,
        label,
        title: notificationPreview(maskSecrets(titleOf?.(db, row.id) ?? row.title), MAX_TITLE) || label,
        text: notificationPreview(maskSecrets(row.text), MAX_TEXT),
      })),
  );

/** Such as "2 issues done", for each kind that has any. */
export const countsIn = (db: Database, reach: Reach, span: Span): string[] =>
  kindsFor(reach).flatMap(({ nouns: [one, many], select }) => {
    const count = db.prepare(`SELECT count(*) FROM (${select}) WHERE ${IN_SPAN}`).pluck().get(paramsOf(reach, span));
    return count ? `${count} ${count === 1 ? one : many}` : [];
  });
