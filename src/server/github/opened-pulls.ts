/** The pull requests that this server has opened: whose each is, of which place, and how it stands. */
import type { PullRequestDetail } from '../../common/pull-requests';
import type { Database } from '../core/database';
import type { RunOriginName } from '../runs/run';

/** Where the work was done, named as in its runs. */
export interface PullOwner {
  origin: RunOriginName;
  ownerId: string;
  /** Who had the agent do it. */
  personId: string;
}

export interface OpenedPull {
  org_id: string;
  url: string;
  repo_url: string;
  origin: RunOriginName;
  owner_id: string;
  person_id: string | null;
  title: string;
  state: PullState;
}

type PullState = 'open' | 'merged' | 'closed' | 'reverted';

export const pullNumber = (url: string | null) => Number(/\/pull\/(\d+)/.exec(url ?? '')?.[1]);

export interface NewOpenedPull extends PullOwner {
  orgId: string;
  url: string;
  title: string;
  /** Its branch, and the one that it goes into. */
  head: string;
  base: string;
}

/** One that was there already is continued by whoever had the last work put into it. */
export function saveOpenedPull(db: Database, pull: NewOpenedPull): void {
  db.prepare(
    `INSERT INTO pull_requests (org_id, url, repo_url, origin, owner_id, person_id, title, head, base, opened_at, noted_at)
     VALUES (@orgId, @url, @repoUrl, @origin, @ownerId, @personId, @title, @head, @base, @now, @now)
     ON CONFLICT DO UPDATE SET person_id = @personId, state = 'open', ended_at = NULL, noted_at = @now`,
  ).run({ ...pull, repoUrl: pull.url.split('/pull/')[0], now: Date.now() });
}

/** What GitHub says of one. A merge that was reverted stays so until `setPullState` says otherwise. */
export function notePullState(db: Database, pull: Omit<PullRequestDetail, 'reviewDecision'>): void {
  const state = pull.state === 'draft' ? 'open' : pull.state;
  db.prepare(
    `UPDATE pull_requests SET title = @title, base = @base, opened_at = ifnull(@openedAt, opened_at), state = @state,
       ended_at = iif(@state = 'open', NULL, @endedAt), noted_at = iif(state = @state, noted_at, @now)
     WHERE url = @url AND (state, title, base) IS NOT (@state, @title, @base) AND NOT (state = 'reverted' AND @state = 'merged')`,
  ).run({
    url: pull.url,
    title: pull.title,
    base: pull.baseRef,
    state,
    openedAt: pull.createdAt ?? null,
    endedAt: pull.mergedAt ?? pull.updatedAt ?? Date.now(),
    now: Date.now(),
  });
}

export const pullStateOf = (db: Database, url: string) =>
  db.prepare<[string], PullState>('SELECT state FROM pull_requests WHERE url = ?').pluck().get(url);

/** The text that this server wrote for its agents last; null where others wrote it. */
export const pullBodyOf = (db: Database, url: string) =>
  db.prepare<[string], string | null>('SELECT body FROM pull_requests WHERE url = ?').pluck().get(url) ?? null;

export const setPullBody = (db: Database, url: string, body: string) =>
  db.prepare('UPDATE pull_requests SET body = ? WHERE url = ?').run(body, url);

export const setPullState = (db: Database, url: string, state: 'merged' | 'reverted') =>
  db
    .prepare('UPDATE pull_requests SET state = @state, noted_at = @now WHERE url = @url AND state <> @state')
    .run({ url, state, now: Date.now() });

/** Its repository has another name by now. */
export const renameOpenedPull = (db: Database, url: string, to: string) =>
  db
    .prepare('UPDATE OR REPLACE pull_requests SET url = ?, repo_url = ? WHERE url = ?')
    .run(to, to.split('/pull/')[0], url);

/** The pull requests in one of `states`: all that are open, and the others that were found so since. */
export const openedPulls = (db: Database, states: PullState[], since: number) =>
  db
    .prepare<unknown[], OpenedPull>(
      `SELECT * FROM pull_requests
       WHERE state IN (SELECT value FROM json_each(?)) AND (state = 'open' OR noted_at > ?)`,
    )
    .all(JSON.stringify(states), since);
