import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { RunPromptPayload } from '../src/common/worker';
import type * as Audit from '../src/server/integrations/audit';
import type * as Integrations from '../src/server/testing/integrations';
import type * as TestServers from '../src/server/testing/server';
import { startStubMcp } from '../test/stub-mcp';
import { openServerModules } from './load/server-modules';
import { addPlayedAgent } from './support/played-agent';

const CONNECTIONS = 20;
const TOOLS = 100;
const ENTRIES = 200_000;
const CALLS = 200;
const MAX_EXTRA_MS = 15;
const MAX_HELD_MS = 50;

/** In a process of its own, so that only the server's work is on the loop that is measured. */
const DOWNLOAD = `
const response = await fetch(process.argv[1], { headers: { authorization: 'Bearer ' + process.argv[2] } });
process.exitCode = (await response.text()).split('\\n').length > ${ENTRIES} ? 0 : 1;`;

async function medianMs(call: () => Promise<unknown>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < CALLS; round++) {
    const start = performance.now();
    if (((await call()) as { isError?: boolean }).isError) throw new Error('The call failed.');
    times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[CALLS / 2]!;
}

async function longestHoldMs(url: string, token: string): Promise<number> {
  const child = spawn(process.execPath, ['--input-type=module', '-e', DOWNLOAD, url, token], { stdio: 'inherit' });
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const [code] = await once(child, 'exit');
  delay.disable();
  if (code !== 0) throw new Error('The export is incomplete.');
  return delay.max / 1e6;
}

const figure = (name: string, ms: number, limit: number) => ({
  name,
  value: `${ms.toFixed(1)} ms`,
  limit: `${limit} ms`,
  ok: ms <= limit,
});

/** What the proxy costs a call, and what an export costs everybody else. */
export async function run() {
  const { load, close } = await openServerModules();
  const { connectApp, hubOf } = await load<typeof Integrations>('testing/integrations');
  const { addAuditEntry } = await load<typeof Audit>('integrations/audit');
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer();
  const stub = await startStubMcp();
  try {
    const owner = await server.person('Owner');
    const orgId = owner.personalId;
    for (let n = 0; n < CONNECTIONS; n++) {
      stub.tools = Array.from({ length: TOOLS }, (_, i) => ({
        name: `get_${n}_${i}`,
        description: 'Reads a thing. '.repeat(20),
      }));
      const { id } = await connectApp(owner, orgId, stub.url, { provider: 'custom', scope: 'org' });
      await owner.call('PATCH', `/integrations/${orgId}/connections/${id}`, { securityReviewed: true });
    }
    const { db } = server.ctx;
    const entry = {
      tool: 'custom__get_1_1',
      write: false,
      userName: 'Owner',
      credentialSource: 'team',
      outcome: 'ok',
    } as const;
    db.transaction(() => {
      for (let n = 0; n < ENTRIES; n++) addAuditEntry(db, orgId, { ...entry, roomId: String(n).padStart(24, '0') });
    })();

    const roomId = (await owner.call('POST', '/rooms', { name: 'Session' })).body.id;
    const call = async (method: string, path: string, body?: object) => (await owner.call(method, path, body)).body;
    const { machine, agentId } = await addPlayedAgent({ socket: owner.socket, call }, roomId);
    const prompt = new Promise<RunPromptPayload>((done) => machine.once('worker:run-prompt', done));
    (await owner.socket({ roomId })).emit('plove-message', agentId, 'Read', null);
    const hub = await hubOf(await prompt);
    const direct = new Client({ name: 'bench', version: '1' });
    await direct.connect(new StreamableHTTPClientTransport(new URL(stub.url)) as never);
    const name = stub.tools.at(-1)!.name;
    const extra =
      (await medianMs(() => hub.call(`custom__${name}`))) - (await medianMs(() => direct.callTool({ name })));
    const figures = [
      figure(`a read through the hub, over a direct one (${CONNECTIONS * TOOLS} tools)`, extra, MAX_EXTRA_MS),
    ];
    for (const format of ['csv', 'json']) {
      const held = await longestHoldMs(
        `${server.url}/api/integrations/${orgId}/audit/export?format=${format}`,
        owner.token,
      );
      figures.push(figure(`the loop's longest hold while ${ENTRIES} entries go out as ${format}`, held, MAX_HELD_MS));
    }
    return figures;
  } finally {
    await server.close();
    stub.stop();
    await close();
  }
}
