/** Git takes an agent's work away too: when somebody discards it, resets its branch, or commits a revert. */
import type { WorkspaceGitSnapshot } from '../../../common/worker';
import type { ServerContext } from '../../core/app';
import type { Database } from '../../core/database';
import { Failure } from '../../core/failure';
import { perServer } from '../../core/per-server';
import { transaction } from '../../core/transaction';
import { machineLink } from '../../machines/link';
import { roomById } from '../../rooms/room';
import { seatOf } from '../../rooms/seat';
import { seatMachine } from '../../rooms/seat-machine';
import { latestRunOf, type RunRow, runById } from '../../runs/run';
import { markUndone, takenBackBy } from '../../runs/undone';
import { undoRun } from './learn';
import { filesChangedBy, lookUpIn, withFiles } from './run-changes';

interface Seen {
  at: number;
  folder: string;
  branch: string | null;
  stashCount: number;
  /** The commits with which the branch has ended, the present one last, since when, and how many branches there were. */
  heads: { sha: string; since: number; branchCount: number }[];
  /** What differed from the last commit. */
  paths: string[];
  /** The times in which another branch was there. */
  away?: [from: number, to: number][];
  /** How other branches were when they were there last. */
  others?: Seen[];
}

const MAX_HEADS = 50;
const MAX_OTHERS = 5;
/** Of a folder about which there is more to know nothing is kept: thousands of changes, or whatever a machine made up. */
const MAX_SEEN = 300_000;
/** For how long a commit that was reset is looked for in others. */
const KNOWN_MS = 7 * 24 * 60 * 60_000;

function seenBefore(db: Database, agentId: string): Seen | undefined {
  const body = db.prepare<[string], string>('SELECT body FROM seen_folders WHERE agent_id = ?').pluck().get(agentId);
  return body === undefined ? undefined : JSON.parse(body);
}

function remember(db: Database, agentId: string, seen: Seen): void {
  const body = JSON.stringify(seen);
  if (body.length > MAX_SEEN) db.prepare('DELETE FROM seen_folders WHERE agent_id = ?').run(agentId);
  // The agent may have been removed since its folder was read.
  else db.prepare('REPLACE INTO seen_folders (agent_id, body) SELECT id, ? FROM seats WHERE id = ?').run(body, agentId);
}

interface Seat {
  id: string;
  room_id: string;
}

/** The agent's runs on the branch, of a time, whose changes were still there after their end. */
const runsIn = ({ db }: ServerContext, { id, room_id }: Seat, { at, away = [] }: Seen, from: number, to = Infinity) =>
  db
    .prepare<unknown[], RunRow>(
      `SELECT * FROM runs WHERE room_id = ? AND agent_id = ? AND started_at >= ? AND started_at < ? AND ended_at <= ?
         AND is_undone = 0`,
    )
    .all(room_id, id, from, to, at)
    .filter((run) => !away.some(([left, back]) => run.ended_at! > left && run.started_at < back));

/** The commit that one takes back, by its usual message. */
function revertedBy({ commits }: WorkspaceGitSnapshot): string | undefined {
  const [, what] = /^Revert "(.+)"$/.exec(commits[0]?.subject ?? '') ?? [];
  const [, again] = /^Reapply "(.+)"$/.exec(commits[0]?.subject ?? '') ?? [];
  const subject = what ?? (again && `Revert "${again}"`);
  return subject && commits.slice(1).find((commit) => commit.subject === subject)?.sha;
}

/** The agent's runs that a commit or a reset had taken back. In other folders the same commit says nothing of them. */
const takenBackHere = ({ db }: ServerContext, { id, room_id }: Seat, by: string): string[] =>
  takenBackBy(db, by).filter((runId) => {
    const run = runById(db, runId);
    return run?.room_id === room_id && run.agent_id === id;
  });

/** Names a reset in `undone_by`: what it dropped is there again once the branch has that commit again. */
const resetOf = (sha: string) => `reset ${sha}`;

/** The agent's runs that a reset has taken back of late. Of older commits git may know nothing any more. */
const resetBefore = (db: Database, { id, room_id }: Seat) =>
  db
    .prepare<unknown[], { runId: string; sha: string }>(
      `SELECT id AS runId, substr(undone_by, 7) AS sha FROM runs
       WHERE room_id = ? AND agent_id = ? AND started_at > ? AND is_undone = 1 AND undone_by LIKE 'reset %'`,
    )
    .all(room_id, id, Date.now() - KNOWN_MS);

function followReturn(ctx: ServerContext, seat: Seat, { commits }: WorkspaceGitSnapshot): void {
  for (const { sha } of commits) {
    for (const id of takenBackHere(ctx, seat, resetOf(sha))) markUndone(ctx.db, id, false);
  }
}

function followRevert(ctx: ServerContext, seat: Seat, before: Seen, snapshot: WorkspaceGitSnapshot): void {
  const { heads } = before;
  const sha = revertedBy(snapshot);
  if (!sha) return;
  const taken = takenBackHere(ctx, seat, sha);
  for (const id of taken) markUndone(ctx.db, id, false);
  const index = heads.findIndex((head) => head.sha === sha);
  if (taken.length > 0 || index < 1) return;
  const by = snapshot.commits[0]!.sha;
  for (const run of runsIn(ctx, seat, before, heads[index - 1]!.since, heads[index]!.since)) {
    if (filesChangedBy(ctx.db, run).length > 0) undoRun(ctx, run, { id: by });
  }
}

/** A run whose changes were there when somebody last looked, and aren't any more. */
interface Loss {
  run: RunRow;
  files: string[];
  /** The commit that had them, if one had. */
  commit?: string;
}

/** What was only stashed may come back, and what was changed since may hide the rest. `dropped` are ends that are gone. */
async function findLosses(
  ctx: ServerContext,
  seat: Seat,
  before: Seen,
  now: Seen,
  dropped: Seen['heads'],
  from: number,
): Promise<Loss[]> {
  const [wasChanged, isChanged] = [lookUpIn(before.paths), lookUpIn(now.paths)];
  if (!now.paths.every(wasChanged) || now.stashCount > before.stashCount) return [];
  if (dropped.length === 0 && before.paths.every(isChanged)) return [];
  const losses: Loss[] = [];
  for await (const { run, files } of withFiles(ctx.db, runsIn(ctx, seat, before, from))) {
    // Its own commit, or the first one after it.
    const commit =
      dropped.findLast(({ since }) => since >= run.started_at && since < run.ended_at!) ??
      dropped.find(({ since }) => since >= run.ended_at!);
    const wasThere = commit ? files.length > 0 : files.some(wasChanged);
    // What took something back left nothing of its own.
    const isUndoer = takenBackBy(ctx.db, run.id).length > 0;
    if (wasThere && !isUndoer && !files.some(isChanged)) losses.push({ run, files, commit: commit?.sha });
  }
  return losses;
}

/** What the agent's machine says of missing commits and edits: whether a branch has them. An older one doesn't tell. */
async function askMachine(ctx: ServerContext, { id, room_id }: Seat, before: Seen, commits: string[], paths: string[]) {
  const { db } = ctx;
  const machine = seatMachine(db, seatOf(db, room_id, id), roomById(db, room_id)!);
  return machineLink(ctx).request(machine.id, 'worker:workspace-git', {
    repoPath: before.folder,
    missing: { commits: [...new Set(commits)], paths: [...new Set(paths)], ago: Date.now() - before.at },
  });
}

/** How the branch was when it was there last. A person may have had their own there meanwhile. */
function onBranch(
  last: Seen | undefined,
  { at, folder, branch }: Pick<Seen, 'at' | 'folder' | 'branch'>,
): { before?: Seen; others: Seen[] } {
  if (last?.folder !== folder) return { others: [] };
  const { others = [], ...latest } = last;
  if (latest.branch === branch) return { before: latest, others };
  const before = others.find((seen) => seen.branch === branch);
  const away: Seen['away'] = before && [...(before.away ?? []), [before.at, at]];
  return {
    before: before && { ...before, away: away?.slice(-MAX_HEADS) },
    others: [latest, ...others.filter((seen) => seen !== before)].slice(0, MAX_OTHERS),
  };
}

/** Compares an agent's folder with how it was when somebody last looked. */
async function compare(ctx: ServerContext, seat: Seat, folder: string, snapshot: WorkspaceGitSnapshot): Promise<void> {
  const { db } = ctx;
  const { branch, stashCount, changes, commits, branches } = snapshot;
  if (snapshot.rebaseInProgress || snapshot.mergeInProgress) return;
  const last = seenBefore(db, seat.id);
  const at = Date.now();
  const head = { sha: commits[0]?.sha ?? '', since: at, branchCount: branches.length };
  const { before, others } = onBranch(last, { at, folder, branch });
  const paths = changes.map(({ path }) => path);
  const now: Seen = { at, folder, branch, stashCount, heads: [head], paths, away: before?.away, others };
  if (!before) {
    if (!last) head.since = latestRunOf(db, seat.room_id, seat.id)?.started_at ?? at;
    remember(db, seat.id, now);
    return;
  }
  const index = before.heads.findLastIndex(({ sha }) => sha === head.sha);
  const isFurther = index < 0;
  // The last of the former ends that the branch has. After a reset or a rebase to something new it isn't the latest.
  const here = new Set(commits.map(({ sha }) => sha));
  const kept = isFurther ? before.heads.findLastIndex(({ sha }) => here.has(sha)) : index;
  const dropped = before.heads.slice(kept + 1);
  const losses = await findLosses(ctx, seat, before, now, dropped, before.heads[Math.max(0, kept)]!.since);
  const reset = isFurther ? resetBefore(db, seat).filter(({ sha }) => !here.has(sha)) : [];
  let lost = losses;
  let returned: typeof reset = [];
  if (losses.length + reset.length > 0) {
    const missing = [...reset, ...dropped].map(({ sha }) => sha);
    const paths = losses.flatMap(({ commit, files }) => (commit ? [] : files));
    // Without an answer the next look finds the same.
    const answer = await askMachine(ctx, seat, before, missing, paths);
    const isGone = ({ commit, files }: Loss) =>
      commit ? answer.lost!.commits.includes(commit) : files.every((file) => answer.lost!.paths.includes(file));
    const wasMoved = dropped[0] && answer.snapshot.branches.length > dropped[0].branchCount;
    if (answer.lost) lost = losses.filter(isGone);
    else if (isFurther || wasMoved) lost = [];
    returned = reset.filter(({ sha }) => answer.kept?.includes(sha));
  }
  const isLost = ({ sha }: { sha: string }) => lost.some(({ commit }) => commit === sha);
  now.heads = isFurther
    ? [...before.heads.filter((each) => !isLost(each)), head].slice(-MAX_HEADS)
    : before.heads.slice(0, index + 1);
  transaction(ctx, () => {
    remember(db, seat.id, now);
    if (isFurther) {
      followReturn(ctx, seat, snapshot);
      followRevert(ctx, seat, before, snapshot);
    }
    for (const { runId } of returned) markUndone(db, runId, false);
    for (const { run, commit } of lost) undoRun(ctx, run, commit ? { id: resetOf(commit) } : undefined);
  });
}

/** The agents whose folders are being compared. */
const compared = perServer(() => new Set<string>());

/** For each look into an agent's folder, which never fails by this. */
export function followGit(ctx: ServerContext, seat: Seat, folder: string, snapshot: WorkspaceGitSnapshot): void {
  const busy = compared(ctx);
  if (busy.has(seat.id)) return;
  busy.add(seat.id);
  compare(ctx, seat, folder, snapshot)
    .catch((error) => {
      if (ctx.db.open && !(error instanceof Failure)) console.error('[server] undone with git', error);
    })
    .finally(() => busy.delete(seat.id));
}
