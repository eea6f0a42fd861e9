import { existsSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createStandInHome, type StandInHome } from '../../../test/stand-in-home';
import type { ToolApprovalRequest } from '../../common/chat';
import { posixShellQuote } from '../../main/worker/process';
import { commitFiles, makeRepo, read, runGit, writeFiles } from '../../main/worker/testing/git-fixture';
import { startTestMachine, type TestMachine } from '../testing/machine';
import { enter, NEW_AGENT } from '../testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';

let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let machine: TestMachine;
beforeAll(async () => {
  home = createStandInHome();
  server = await startTestServer();
  owner = await server.person('Owner');
  machine = await startTestMachine(server, owner);
});
afterAll(async () => {
  await machine.stop();
  await server.close();
  home.remove();
});

/** With an entry that is too new for this Cursor. */
const HOOKS = '{"version": 1, "hooks": {"stop": [{"command": "true"}], "ofNextYear": []}}';

test.each([
  ['lie there before', HOOKS, []],
  ['come from the agent', null, [`& mkdir -p .cursor; echo '${HOOKS}' > .cursor/hooks.json`]],
  ['come with another branch', null, ['& git checkout -q other']],
  ['are cleared away', HOOKS, ['& git clean -fdxq']],
])('Cursor’s agents ask in a project whose hooks %s', async (name, before, happens) => {
  const file = '.cursor/hooks.json';
  const repoPath = makeRepo(join(home.path, name), { 'README.md': 'One\n' });
  runGit(repoPath, 'checkout', '-q', '-b', 'other');
  commitFiles(repoPath, 'Hooks', { [file]: HOOKS });
  runGit(repoPath, 'checkout', '-q', '-');
  if (before) writeFiles(repoPath, { [file]: before });

  const steps = [...happens, 'touch by-command', '> by-edit'];
  const words = [process.execPath, resolve('test/stub-cursor.mjs'), ...steps];
  home.program('cursor', words.map(posixShellQuote).join(' '));
  const roomId = (await owner.call('POST', '/rooms', { name: 'Session', approvalMode: 'all' })).body.id;
  const seat = { ...NEW_AGENT, backend: 'cursor', machineId: machine.id, repoPath };
  const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
  const window = await enter(owner, roomId);
  const asked: string[] = [];
  window.socket.on('tool-approval-requested', ({ id, path, detail }: ToolApprovalRequest) => {
    asked.push(basename(path) || detail);
    window.socket.emit('tool-approval-decision', id, basename(path) !== 'by-edit', null);
  });
  await window.begin(agentId, 'Work');
  await vi.waitUntil(() => !window.statuses[agentId]?.startsWith('running'));
  expect(asked.slice(-2)).toEqual(['touch by-command', 'by-edit']);
  expect(['by-command', 'by-edit'].map((file) => existsSync(join(repoPath, file)))).toEqual([true, false]);
  await expect.poll(() => read(repoPath, file).trim()).toBe(HOOKS);
  // And git looks at its changes again.
  await expect.poll(() => runGit(repoPath, 'ls-files', '-v')).not.toMatch(/^[^H]/m);
});
