import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Socket } from 'socket.io-client';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { AgentBackendKind } from '../src/common/worker';
import { enter } from '../src/server/testing/room';
import { clientOf } from '../src/server/testing/server';
import { agentToolsBin, linkAgentTools, startStubModel, useStubModel } from '../test/agent-tools';
import { startCuttableLine } from '../test/cuttable-line';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';
import { type ServerProcess, startServerProcess } from './server-process';

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let line: Awaited<ReturnType<typeof startCuttableLine>>;
let home: StandInHome;
let server: ServerProcess | undefined;
const sockets: Socket[] = [];
/** Lets the model give its last answer. */
let answer = () => {};

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel(async ({ results, prompt }) => {
    if (prompt.startsWith('Make')) {
      const args = { name: 'Watch', prompt: 'Watch it.', trigger: { kind: 'manual' } };
      return results[0]?.text ?? { say: 'I make it.', mcp: 'plove_room', tool: 'plove_create_automation', args };
    }
    if (results.length === 0) return { say: 'I write it.', shell: 'echo written >> a.txt' };
    await new Promise<void>((done) => {
      answer = done;
    });
    return `All done with “${prompt.split('\n')[0]}”.`;
  });
}, 600_000);
afterAll(() => model?.stop());

beforeEach(async ({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  home = createStandInHome();
  linkAgentTools(bin!, home.path);
  line = await startCuttableLine();
  const env = useStubModel(home.path, model.url);
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
});
afterEach(() => {
  for (const socket of sockets.splice(0)) socket.disconnect();
  server?.stop();
  line?.close();
  home?.remove();
});

/** A session in which people approve each call of its one agent. */
async function startSession(backend: AgentBackendKind) {
  const folder = join(home.path, 'project');
  mkdirSync(folder);
  execFileSync('git', ['init', '-q'], { cwd: folder });
  server = await startServerProcess(join(home.path, 'server'), line);
  const { url, token, call, worker } = server;
  const { id: roomId } = await call('POST', '/rooms', { name: 'Session', approvalMode: 'all' });
  const seat = { label: 'Bolt', backend, runtime: 'local', authMode: 'cli', modelId: 'auto', repoPath: folder };
  const { id: agent } = await call('POST', `/rooms/${roomId}/agents`, { ...seat, machineId: worker.workerId });
  return { server, worker, folder, agent, page: await enter(clientOf(url, token, sockets), roomId) };
}

it.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])(
  '%s gets the answer of a workspace tool that waited for a yes while the line and the server were lost',
  async (backend) => {
    const { server, worker, agent, page } = await startSession(backend);
    page.socket.emit('plove-message', agent, 'Make it', null);
    await vi.waitFor(() => expect(page.approvals).toHaveLength(1));
    line.cut();
    line.mend();
    line.cut();
    await server.kill();
    await server.startAgain();
    await vi.waitUntil(() => page.socket.connected);
    await vi.waitFor(() => expect(page.snapshot.pendingApprovals).toHaveLength(1));
    page.socket.emit('tool-approval-decision', page.approvals[0]!.id, true, null);
    await vi.waitFor(() => expect(page.chat()).toContain('{approval approved}'));
    line.mend();
    worker.wake();
    await vi.waitFor(() => expect(page.statuses[agent]).toBe('idle'));
    expect(page.chat().at(-1)).toContain('Created, and paused');
    expect(page.chat().filter((text) => text.includes('approval'))).toEqual(['{approval approved}']);
  },
);

it.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])(
  '%s works on over a line that is lost at its start, while a call waits and while it answers',
  async (backend) => {
    const { server, worker, folder, agent, page } = await startSession(backend);

    line.cut();
    await vi.waitUntil(() => worker.status().state !== 'connected');
    page.socket.emit('plove-message', agent, 'Write', null);
    line.mend();
    worker.wake();
    await vi.waitFor(() => expect(page.approvals).toHaveLength(1));

    line.cut();
    await server.kill();
    await server.startAgain();
    await vi.waitUntil(() => page.socket.connected);
    await vi.waitFor(() => expect(page.snapshot.pendingApprovals).toHaveLength(1));
    expect(existsSync(join(folder, 'a.txt'))).toBe(false);
    page.socket.emit('tool-approval-decision', page.approvals[0]!.id, true, null);
    await vi.waitFor(() => expect(page.chat()).toContain('{approval approved}'));
    line.mend();
    await vi.waitFor(() => expect(existsSync(join(folder, 'a.txt'))).toBe(true));

    line.cut();
    await vi.waitFor(() => {
      answer();
      expect(worker.status().activeRuns).toEqual([]);
    });
    line.mend();
    worker.wake();
    await vi.waitFor(() => expect(page.statuses[agent]).toBe('idle'));
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('written\n');
    expect(page.chat().filter((text) => text.includes('approval'))).toEqual(['{approval approved}']);
    expect(page.chat().at(-1)).toContain('All done with “Write”.');
  },
);
