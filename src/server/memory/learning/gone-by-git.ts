/** Git takes an agent's work away too: when somebody discards it, resets its branch, or commits a revert. */
import type { WorkspaceGitSnapshot } from '../../../common/worker';
import type { ServerContext } from '../../core/app';
import { perServer } from '../../core/per-server';
import { latestRunOf, type RunRow, runById } from '../../runs/run';
import { markUndone, takenBackBy } from '../../runs/undone';
import { unlearn } from './learn';
import { filesChangedBy } from './run-changes';

interface Seen {
  at: number;
  folder: string;
  branch: string | null;
  stashCount: number;
  /** The commits with which the branch has ended, the present one last, since when, and how many branches there were. */
  heads: { sha: string; since: number; branchCount: number }[];
  /** What differed from the last commit. */
  paths: Set<string>;
}

const seen = perServer(() => new Map<string, Seen>());
const MAX_HEADS = 50;
/** Of more folders, and of more changes in one, nothing is kept. */
const [MAX_FOLDERS, MAX_PATHS] = [1000, 500];

/** A folder that git doesn't know yet stands for all its files. */
const isAmong = (paths: Set<string>, file: string) =>
  paths.has(file) || [...paths].some((path) => path.endsWith('/') && file.startsWith(path));

interface Seat {
  id: string;
  room_id: string;
}

/** The agent's runs of a time whose changes were still there after their end. */
const runsIn = ({ db }: ServerContext, { id, room_id }: Seat, from: number, endedBy: number, to = Infinity): RunRow[] =>
  db
    .prepare<unknown[], RunRow>(
      `SELECT * FROM runs WHERE room_id = ? AND agent_id = ? AND started_at >= ? AND started_at < ? AND ended_at <= ?
         AND is_undone = 0`,
    )
    .all(room_id, id, from, to, endedBy);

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

function followReturn(ctx: ServerContext, seat: Seat, { commits }: WorkspaceGitSnapshot): void {
  for (const { sha } of commits) {
    for (const id of takenBackHere(ctx, seat, resetOf(sha))) markUndone(ctx.db, id, false);
  }
}

function followRevert(ctx: ServerContext, seat: Seat, { heads, at }: Seen, snapshot: WorkspaceGitSnapshot): void {
  const sha = revertedBy(snapshot);
  if (!sha) return;
  const taken = takenBackHere(ctx, seat, sha);
  for (const id of taken) markUndone(ctx.db, id, false);
  const index = heads.findIndex((head) => head.sha === sha);
  if (taken.length > 0 || index < 1) return;
  const by = snapshot.commits[0]!.sha;
  for (const run of runsIn(ctx, seat, heads[index - 1]!.since, at, heads[index]!.since)) {
    if (filesChangedBy(ctx.db, run).length > 0) unlearn(ctx, run, { id: by });
  }
}

/** Compares an agent's folder with how it was when somebody last looked. What was only stashed may come back. */
export function followGit(ctx: ServerContext, seat: Seat, folder: string, snapshot: WorkspaceGitSnapshot): void {
  const { branch, stashCount, changes, commits } = snapshot;
  if (snapshot.rebaseInProgress || snapshot.mergeInProgress) return;
  const folders = seen(ctx);
  const before = folders.get(seat.id);
  folders.delete(seat.id);
  if (changes.length > MAX_PATHS) return;
  const [head, branchCount] = [commits[0]?.sha ?? '', snapshot.branches.length];
  const paths = new Set(changes.map(({ path }) => path));
  const now: Seen = { at: Date.now(), folder, branch, stashCount, paths, heads: [] };
  folders.set(seat.id, now);
  if (folders.size > MAX_FOLDERS) folders.delete(folders.keys().next().value!);
  if (!before || before.branch !== branch || before.folder !== folder) {
    const latest = latestRunOf(ctx.db, seat.room_id, seat.id);
    now.heads = [{ sha: head, since: before ? now.at : (latest?.started_at ?? now.at), branchCount }];
    return;
  }
  const index = before.heads.findLastIndex(({ sha }) => sha === head);
  if (index < 0) {
    now.heads = [...before.heads, { sha: head, since: now.at, branchCount }].slice(-MAX_HEADS);
    followReturn(ctx, seat, snapshot);
    followRevert(ctx, seat, before, snapshot);
    return;
  }
  now.heads = before.heads.slice(0, index + 1);
  const dropped = before.heads[index + 1];
  const isReset = dropped !== undefined;
  // A commit that was made on the wrong branch lives on in another.
  if (isReset && branchCount > dropped.branchCount) return;
  if ([...paths].some((path) => !before.paths.has(path)) || stashCount > before.stashCount) return;
  if (!isReset && paths.size === before.paths.size) return;
  for (const run of runsIn(ctx, seat, before.heads[index]!.since, before.at)) {
    const files = filesChangedBy(ctx.db, run);
    const wasThere = isReset ? files.length > 0 : files.some((file) => isAmong(before.paths, file));
    // What took something back left nothing of its own.
    const isUndoer = takenBackBy(ctx.db, run.id).length > 0;
    if (!wasThere || isUndoer || files.some((file) => isAmong(paths, file))) continue;
    const committed = before.heads.slice(index + 1).find(({ since }) => since >= run.ended_at!) ?? before.heads.at(-1)!;
    unlearn(ctx, run, isReset ? { id: resetOf(committed.sha) } : undefined);
  }
}
