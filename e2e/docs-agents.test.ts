import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { AgentBackendKind } from '../src/common/worker';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { startTestMachine, type TestMachine } from '../src/server/testing/machine';
import { enter, NEW_AGENT } from '../src/server/testing/room';
import { startTestServer, type TestPerson, type TestServer } from '../src/server/testing/server';
import {
  agentToolsBin,
  linkAgentTools,
  type ModelRequest,
  type StubModel,
  startStubModel,
  useStubModel,
} from '../test/agent-tools';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

let bin: string | null;
let model: StubModel;
let home: StandInHome;
let server: TestServer;
let owner: TestPerson;
let machine: TestMachine;
let folder: string;

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
  home = createStandInHome();
  const env = useStubModel(home.path, model.url);
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  if (!bin) return;
  linkAgentTools(bin, home.path);
  folder = makeRepo(join(home.path, 'project'), { 'README.md': 'One\n' });
  server = await startTestServer();
  owner = await server.person('Owner');
  machine = await startTestMachine(server, owner);
}, 600_000);
afterAll(async () => {
  await machine?.stop();
  await server?.close();
  vi.unstubAllEnvs();
  home?.remove();
  model?.stop();
});

/** Over 30 KB, with one mark on each line to count them by. */
const LINES = Array.from({ length: 1000 }, (_, n) => `§ Zeile ${n} über Größe «${n}»`);
const CONTENT = LINES.join('\n');

const call = (tool: string, args: object) => ({ mcp: 'plove_room', tool, args });

/** Follows the pages of the doc as a model would, then changes its last line. */
function readAndUpdate(id: string, { results }: ModelRequest) {
  const last = results.at(-1)?.text ?? '';
  if (results.at(-1)?.tool.includes('plove_update_doc')) return 'Done.';
  if (last.includes('«999»')) {
    const expectedVersion = Number(/Version: (\d+)/.exec(last)![1]);
    return call('plove_update_doc', { id, expectedVersion, edits: [{ find: '«999»', replace: '«999» END' }] });
  }
  if (results.length > 8) return 'Gave up.';
  return call('plove_read_doc', { id, offset: Number(/with offset (\d+)/.exec(last)?.[1] ?? 0) });
}

it.for<AgentBackendKind>(['claude-code', 'codex', 'opencode'])(
  '%s creates a doc, reads all of it and updates it; in plan mode it only reads',
  async (backend, { skip }) => {
    if (!bin) skip('no registry to install the agent tools from');
    const roomId = (await owner.call('POST', '/rooms', { name: backend })).body.id;
    const window = await enter(owner, roomId);
    const theDoc = async () => (await owner.call('GET', `/rooms/${roomId}/docs`)).body.docs[0];
    async function run(label: string, planMode: boolean): Promise<void> {
      const seat = { ...NEW_AGENT, label, backend, planMode, machineId: machine.id, repoPath: folder };
      const agentId = (await owner.call('POST', `/rooms/${roomId}/agents`, seat)).body.id;
      await window.begin(agentId, 'Work on the doc');
      await vi.waitFor(() => expect(window.statuses[agentId]).toBe('idle'), 100_000);
      const seen = model.requests
        .at(-1)!
        .results.map(({ text }) => text)
        .join();
      expect(seen.match(/§/g), 'lines that reached the model').toHaveLength(LINES.length);
    }

    model.play(async (request) => {
      const doc = await theDoc();
      return doc ? readAndUpdate(doc.id, request) : call('plove_create_doc', { title: 'Long', content: CONTENT });
    });
    await run('Writer', false);
    const { id } = await theDoc();
    const written = { version: 2, authorLabel: 'Writer', content: `${CONTENT} END` };
    expect((await owner.call('GET', `/docs/${id}`)).body.doc).toMatchObject(written);
    expect(window.messages.flatMap(({ docs }) => docs ?? [])).toMatchObject([{ id, version: 2, title: 'Long' }]);

    model.play((request) => readAndUpdate(id, request));
    await run('Planner', true);
    expect((await owner.call('GET', `/docs/${id}`)).body.doc).toMatchObject(written);
  },
);
