import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../../test/stand-in-home';
import type { AgentEvent } from '../../../common/worker';
import type { Outgoing } from '../outgoing-queue';
import { createRequests } from '../requests';
import { createRuns } from '../runs';
import { runGit, writeFiles } from '../testing/git-fixture';
import { type PlayedStep, playEdits } from '../testing/played-edits';
import { WorkRoots } from '../work-roots';
import { loadEdit } from './edit-store';
import { revertEdit } from './revert-edit';
import { trackEdits } from './run-edits';
import type { EditReport } from './told-edit';

let home: StandInHome;
let folder: string;
beforeEach(() => {
  home = createStandInHome();
  folder = join(home.path, 'work');
  mkdirSync(folder);
});
afterEach(() => home.remove());

const quiet = () => {};
const log = { info: quiet, detail: quiet, success: quiet, warn: quiet, error: quiet };
const read = (path: string) => (existsSync(join(folder, path)) ? readFileSync(join(folder, path), 'utf8') : null);

/** One worker's life. Its edits are known to the next one too. */
function startWorker() {
  const edits: { runId: string; callId: string; patch: string; canRevert: boolean }[] = [];
  const send = ({ payload }: Outgoing) => {
    if (!('event' in payload)) return;
    const event = payload.event as AgentEvent;
    if (event.kind !== 'tool_done') return;
    const { callId, diffPatch = '', canRevert = false } = event;
    edits.push({ runId: payload.runId!, callId, patch: diffPatch, canRevert });
  };
  const roots = new WorkRoots([folder]);
  const runs = createRuns({ roots, log, limit: 4, send, onChange: quiet });
  const requests = createRequests({
    roots,
    startOfRuns: runs.startOf,
    log,
    pickFolder: async () => null,
    toolsFound: Promise.resolve(),
  });
  let count = 0;
  return {
    edits,
    /** A message to an agent, whose tool then does this. */
    async work(steps: PlayedStep[], meanwhile: () => void = quiet): Promise<void> {
      playEdits(home, steps);
      const before = edits.length;
      count += 1;
      const request = { roomId: 'r1', agentId: `a${count}`, runId: `run${count}`, prompt: 'Work', repoPath: folder };
      const run = runs.start({ ...request, backend: 'claude-code' });
      const wait = steps.indexOf('wait');
      if (wait >= 0) {
        await vi.waitUntil(() => edits.length === before + wait);
        meanwhile();
        writeFileSync(join(home.path, 'go-on'), '');
      }
      await run;
    },
    async revert({ runId, callId }: { runId: string; callId: string }): Promise<string | undefined> {
      const request = { roomId: 'r1', messageId: 'm1', filePaths: ['notes.md'], repoPath: folder, runId, callId };
      const { payload } = await requests.revert(request);
      return (payload as { error?: string }).error;
    },
  };
}

const change = (patch: string) => patch.split('\n').filter((line) => /^[+-](?!\+\+ |-- )/.test(line));

const NOTES = 'Intro\n\nAlpha beta gamma\n\nEnd\n';
const MINE = 'A paragraph of mine\n\n';

test.each<[where: string, prepare: () => void]>([
  ['a repository, the file committed', () => commit()],
  ['a repository, the file not tracked yet', () => runGit(folder, 'init', '-q')],
  [
    'a repository that ignores the file',
    () => {
      runGit(folder, 'init', '-q');
      writeFiles(folder, { '.gitignore': '*.md\n' });
    },
  ],
  ['a folder without git', () => {}],
])('%s: an edit shows its own change, and a revert takes back just that', async (_, prepare) => {
  writeFiles(folder, { 'notes.md': NOTES });
  prepare();
  // The person is in the middle of something, and goes on with it.
  writeFiles(folder, { 'notes.md': MINE + NOTES });
  const { edits, work, revert } = startWorker();
  await work([{ path: 'notes.md', from: 'beta', to: 'BETA' }, 'wait'], () =>
    writeFiles(folder, { 'notes.md': `${read('notes.md')}\nAnd another one\n` }),
  );
  expect(edits).toMatchObject([{ canRevert: true }]);
  expect(change(edits[0]!.patch)).toEqual(['-Alpha beta gamma', '+Alpha BETA gamma']);
  expect(await revert(edits[0]!)).toBeUndefined();
  expect(read('notes.md')).toBe(`${MINE}${NOTES}\nAnd another one\n`);
});

function commit(): void {
  runGit(folder, 'init', '-q');
  runGit(folder, 'add', '.');
  runGit(folder, '-c', 'user.name=Owner', '-c', 'user.email=owner@example.com', 'commit', '-qm', 'Start');
}

test('edits of one file are taken back one by one, in any order, by another worker too', async () => {
  const first = startWorker();
  await first.work([{ path: 'notes.md', content: NOTES }]);
  await first.work([
    { path: 'notes.md', from: 'Alpha', to: 'ALPHA\nand more' },
    { path: 'notes.md', from: 'End', to: 'END\nof\nall' },
    { path: 'notes.md', from: 'Intro', to: 'INTRO' },
  ]);
  expect(first.edits.map(({ patch }) => change(patch).filter((line) => line.startsWith('+')).length)).toEqual([
    5, 2, 3, 1,
  ]);

  const { revert } = startWorker();
  const [made, alpha, end, intro] = first.edits;
  expect(await revert(made!)).toMatch(/^notes\.md was changed/);
  expect(await revert(end!)).toBeUndefined();
  expect(read('notes.md')).toBe('INTRO\n\nALPHA\nand more beta gamma\n\nEnd\n');
  expect(await revert(intro!)).toBeUndefined();
  expect(await revert(end!)).toMatch(/notes\.md was changed since/);
  expect(await revert(alpha!)).toBeUndefined();
  expect(read('notes.md')).toBe(NOTES);
  expect(await revert(made!)).toBeUndefined();
  expect(read('notes.md')).toBeNull();
});

test('lines that were deleted one by one come back in their order, whichever is first', async () => {
  for (const order of [
    [0, 1, 2],
    [0, 2, 1],
    [2, 1, 0],
  ]) {
    writeFiles(folder, { 'notes.md': 'top\none\ntwo\nthree\nend\n' });
    const { edits, work, revert } = startWorker();
    await work(['one\n', 'two\n', 'three\n'].map((from) => ({ path: 'notes.md', from, to: '' })));
    writeFiles(folder, { 'notes.md': 'mine\ntop\nend\n' });
    for (const index of order) expect(await revert(edits[index]!)).toBeUndefined();
    expect(read('notes.md')).toBe('mine\ntop\none\ntwo\nthree\nend\n');
  }
});

test('an edit whose copy is gone says so, and one that the server can’t name too', async () => {
  writeFiles(folder, { 'notes.md': NOTES });
  const { edits, work, revert } = startWorker();
  await work([{ path: 'notes.md', from: 'beta', to: 'BETA' }]);
  rmSync(join(home.path, '.config/plove/edits'), { recursive: true });
  expect(await revert(edits[0]!)).toMatch(/notes\.md/);
  expect(await revert({} as never)).toMatch(/notes\.md/);
  expect(read('notes.md')).toContain('BETA');
});

test('what a tool plans for itself is no change of the person’s files', async () => {
  const { edits, work } = startWorker();
  await work([
    { path: join(home.path, '.claude/plans/calm-fox.md'), content: 'First the tests.\n' },
    { path: '.claude/plans/release.md', content: 'On Friday.\n' },
  ]);
  expect(edits.map(({ patch, canRevert }) => [change(patch), canRevert])).toEqual([
    [[], false],
    [['+On Friday.'], true],
  ]);
});

/** For tools that tell little. Their calls are heard of when they have ended. */
async function trackTerseTool() {
  const edits = trackEdits(folder, (callId) => callId);
  const finish = (path: string, report: EditReport) => {
    const event: AgentEvent = { kind: 'tool_done', callId: path, name: 'Write', detail: '', path };
    edits.follow(event, new Map([[path, () => report]]));
    return edits.take(path);
  };
  // Such an edit waits until what was there before the run is copied.
  await finish('first.txt', { after: 'first\n' });
  return finish;
}

test('a program that an agent deleted can be run again once it is back', async () => {
  writeFiles(folder, { 'build.sh': 'build\n' });
  chmodSync(join(folder, 'build.sh'), 0o755);
  commit();
  writeFileSync(join(folder, 'mine.sh'), 'mine\n', { mode: 0o755 });
  const finish = await trackTerseTool();
  for (const name of ['build.sh', 'mine.sh']) {
    const before = read(name);
    rmSync(join(folder, name));
    expect(await finish(name, { before, after: null })).toMatchObject({ canRevert: true });
    await revertEdit((await loadEdit(name))!);
    expect([read(name), statSync(join(folder, name)).mode & 0o777]).toEqual([before, 0o755]);
  }
});

test('a file that came during the run is not taken for one that an edit made', async () => {
  const finish = await trackTerseTool();
  writeFiles(folder, { 'made.txt': 'X\n', 'overwritten.txt': 'X\n' });
  const later = new Date(Date.now() + 10_000);
  utimesSync(join(folder, 'overwritten.txt'), later, later);
  expect(await finish('made.txt', { after: 'X\n' })).toMatchObject({ canRevert: true });
  expect(await finish('overwritten.txt', { after: 'X\n' })).not.toHaveProperty('canRevert');
});
