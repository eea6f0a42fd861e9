import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { saidAfter } from '../src/server/agent-workspace/cli-conversations';
import { agentToolsBin, startStubModel, useStubModel } from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let home: StandInHome;

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
  home = createStandInHome();
}, 600_000);
afterAll(() => {
  model?.stop();
  home?.remove();
});
beforeEach(({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
});

it.each([
  ['claude-code', ['claude', '-p', '--permission-mode', 'bypassPermissions', 'Hello']],
  ['codex', ['codex', 'exec', '--skip-git-repo-check', '--dangerously-bypass-approvals-and-sandbox', 'Hello']],
  ['opencode', ['opencode', 'run', 'Hello']],
] as const)('reads back what the real %s keeps of a conversation', async (backend, [program, ...args]) => {
  const env = { ...process.env, ...useStubModel(home.path, model.url), PWD: home.path };
  await once(spawn(join(bin!, program), args, { cwd: home.path, env, stdio: 'ignore' }), 'exit');
  const said = await saidAfter(backend, home.path, 0);
  expect(said.map(({ role }) => role).slice(0, 2)).toEqual(['user', 'assistant']);
  expect(said[0]!.text).toContain('Hello');
  expect(said[1]!.text).toBe('I will look at the folder first.');
  expect(said.at(-1)!.text).toMatch(/^Done\. I wrote/);
  expect(await saidAfter(backend, home.path, said.at(-1)!.at)).toEqual([]);
});
