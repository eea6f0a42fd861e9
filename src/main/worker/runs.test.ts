import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import type { AgentBackendKind, AgentEvent, WorkerFileDiff } from '../../common/worker';
import type { Outgoing } from './outgoing-queue';
import { createRuns } from './runs';
import { WorkRoots } from './work-roots';

let home: StandInHome;
let folder: string;

beforeEach(() => {
  home = createStandInHome();
  folder = join(home.path, 'demo');
  mkdirSync(folder);
  execFileSync('git', ['init', '-q'], { cwd: folder });
});

afterEach(() => home.remove());

const silent = () => {};
const log = { info: silent, detail: silent, success: silent, warn: silent, error: silent };

const CALL_ENDED =
  /^\{"type":("user".*"tool_result"|"item.completed".*"type":"(command_execution|file_change)"|"tool_use"|"tool_call","subtype":"completed")/;

/** Plays a recorded run: prints its lines and changes the folder where the tool did. */
function playRecorded(command: string, recorded: string) {
  const text = readFileSync(new URL(`fixtures/${recorded}.jsonl`, import.meta.url), 'utf8');
  const lines = text.replaceAll('/home/dev/demo', folder).trimEnd().split('\n');
  const [, written, edited] = lines.flatMap((line, index) => (CALL_ENDED.test(line) ? index : []));
  const parts = [lines.slice(0, written), lines.slice(written, edited), lines.slice(edited)];
  for (const [index, part] of parts.entries()) writeFileSync(join(home.path, `part${index}`), `${part.join('\n')}\n`);
  home.program(
    command,
    `cat ../part0; printf 'hello world\\nsecond line\\n' > hello.txt
     cat ../part1; while [ ! -e ../written-seen ]; do sleep 0.02; done; printf 'good morning world\\nsecond line\\n' > hello.txt
     cat ../part2`,
  );
}

it.each<[AgentBackendKind, string, string, string[]]>([
  ['cursor', 'cursor', 'cursor', ['hello world', 'good morning world']],
  ['claude-code', 'claude', 'claude', ['hello world', 'good morning world']],
  // Codex wrote the file by a command.
  ['codex', 'codex', 'codex', ['good morning world']],
  ['opencode', 'opencode', 'opencode', ['hello world', 'good morning world']],
])("%s: each edit comes with the repository's diff", async (backend, command, recorded, expected) => {
  playRecorded(command, recorded);
  const sent: Outgoing[] = [];
  const runs = createRuns({
    roots: new WorkRoots(),
    log,
    limit: 1,
    send(item) {
      sent.push(item);
      const ended = sent.filter(({ payload }) => 'event' in payload && payload.event.kind === 'tool_done');
      if (ended.length === 2) writeFileSync(join(home.path, 'written-seen'), '');
    },
    onChange: silent,
  });
  await runs.start({ roomId: 'r1', prompt: 'Write a greeting file', repoPath: folder, backend });

  const events = sent.flatMap(({ event, payload }) => (event === 'worker:agent-event' ? [payload.event] : []));
  const diffs = sent.flatMap(({ event, payload }) => (event === 'worker:file-diff' ? [payload as WorkerFileDiff] : []));
  const patch = (line: string) =>
    expect.stringMatching(new RegExp(`--- /dev/null\\n\\+\\+\\+ b/hello.txt\\n.*\\n\\+${line}\\n`));
  const edits = events.filter((event): event is AgentEvent & { kind: 'tool_done' } => 'diffPatch' in event);
  expect(edits.map(({ diffPatch }) => diffPatch)).toEqual(expected.map(patch));
  // After each edit, and once more for the file when the run has ended.
  expect(diffs.map((diff) => diff.patch)).toEqual([...expected, expected.at(-1)!].map(patch));
  expect(diffs.at(-1)).toMatchObject({ callId: edits.at(-1)!.callId, toolName: 'edit' });
  expect(events.at(-1)).toMatchObject({ kind: 'done', result: expect.stringContaining('Done. I wrote **hello.txt**') });
  expect(runs.list()).toEqual([]);
});

it('frees a slot with the run’s end, while its tool is still leaving, and takes null for what is left out', async () => {
  home.program('claude', `echo '{"type":"result","result":"ok"}'; while [ ! -e ../leave ]; do sleep 0.02; done`);
  const events: AgentEvent[] = [];
  const send = ({ payload }: Outgoing) => 'event' in payload && events.push(payload.event);
  const runs = createRuns({ roots: new WorkRoots(), log, limit: 1, send, onChange: silent });
  const request = { prompt: 'Work', repoPath: folder, backend: 'claude-code' };
  const first = runs.start({ ...request, roomId: 'r1' });
  await vi.waitFor(() => expect(events).toHaveLength(1));
  const second = runs.start({ ...request, roomId: 'r2', attachments: null, mcpServers: null, env: null, gate: null });
  writeFileSync(join(home.path, 'leave'), '');
  await Promise.all([first, second]);
  expect(events).toEqual([1, 2].map(() => ({ kind: 'done', result: 'ok' })));
});

it('runs a prompt that holds a NUL', async () => {
  home.program('claude', `for last; do :; done; printf '{"type":"result","result":"%s"}\\n' "$last"`);
  const events: AgentEvent[] = [];
  const send = ({ payload }: Outgoing) => 'event' in payload && events.push(payload.event);
  const runs = createRuns({ roots: new WorkRoots(), log, limit: 1, send, onChange: silent });
  await runs.start({ roomId: 'r1', prompt: 'a\0b', repoPath: folder, backend: 'claude-code' });
  expect(events).toEqual([{ kind: 'done', result: 'a␀b' }]);
});
