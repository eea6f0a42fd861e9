import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { z } from 'zod';
import { agentToolsBin, type StubModel, startStubModel, useStubModel } from './agent-tools';
import { httpServer } from './http-server';
import { createStandInHome, type StandInHome } from './stand-in-home';

let bin: string | null;
let model: StubModel;
let home: StandInHome;
let folder: string;
let url: string;
let modelEnv: Record<string, string>;

const toolServer = httpServer(async (request, response) => {
  const server = new McpServer({ name: 'plove_room', version: '1' });
  server.registerTool('double', { inputSchema: { n: z.number() } }, ({ n }) => ({
    content: [{ type: 'text', text: `makes ${n * 2}` }],
  }));
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await server.connect(transport);
  await transport.handleRequest(request, response);
});

beforeAll(async () => {
  bin = await agentToolsBin();
  await once(toolServer.listen(0, '127.0.0.1'), 'listening');
  url = `http://127.0.0.1:${(toolServer.address() as AddressInfo).port}`;
}, 600_000);
afterAll(() => void toolServer.close());

beforeEach(async () => {
  model = await startStubModel();
  home = createStandInHome();
  folder = join(home.path, 'my work');
  mkdirSync(folder);
  modelEnv = useStubModel(home.path, model.url);
});
afterEach(() => {
  home.remove();
  model.stop();
});

const ARGUMENTS = {
  claude: (isResumed: boolean) => [
    ...['--mcp-config', JSON.stringify({ mcpServers: { plove_room: { type: 'http', url } } })],
    ...['-p', '--output-format=json', '--dangerously-skip-permissions', ...(isResumed ? ['--continue'] : [])],
  ],
  codex: (isResumed: boolean) => [
    ...['exec', '--json', '--skip-git-repo-check', '--dangerously-bypass-approvals-and-sandbox'],
    ...['-c', `mcp_servers.plove_room.url="${url}"`, '-c', 'tools.update_plan.enabled=true'],
    ...(isResumed ? ['resume', '--last'] : []),
  ],
  opencode: (isResumed: boolean) => ['run', '--format=json', '--auto', ...(isResumed ? ['--continue'] : [])],
};

describe.each(['claude', 'codex', 'opencode'] as const)('the real %s', (program) => {
  beforeEach(({ skip }) => {
    if (!bin) skip('no registry to install the agent tools from');
  });

  function run(prompt: string, isResumed = false): Promise<string> {
    const env = {
      PATH: process.env.PATH,
      HOME: home.path,
      ...modelEnv,
      CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
      CLAUDE_CODE_ENABLE_TASKS: '0',
      OPENCODE_CONFIG_CONTENT: JSON.stringify({ mcp: { plove_room: { type: 'remote', url } } }),
    };
    // OpenCode puts a prompt among its arguments in quotation marks.
    const byInput = program === 'opencode';
    const args = [...ARGUMENTS[program](isResumed), ...(byInput ? [] : [prompt])];
    const child = spawn(join(bin!, program), args, { cwd: folder, env, stdio: ['pipe', 'pipe', 'ignore'] });
    child.stdin.end(byInput ? prompt : '');
    return text(child.stdout);
  }

  it('plays every kind of step, and starts the list anew for the next prompt', async () => {
    model.play([
      { think: 'Hm.', say: 'First a list.', todos: [{ text: 'Count', status: 'in_progress' }] },
      { write: 'a.txt', content: 'one\ntwo\n' },
      { read: 'a.txt' },
      { edit: 'a.txt', from: 'two', to: 'three' },
      { fail: 503, times: 1 },
      { shell: 'echo $((6 * 7))' },
      { mcp: 'plove_room', tool: 'double', args: { n: 4 } },
      ({ results }) => ({ mcp: 'plove_room', tool: 'double', args: { n: +/makes (\d+)/.exec(results[5]!.text)![1]! } }),
      'All counted.',
    ]);
    expect(await run('Count')).toContain('All counted.');
    expect(readFileSync(join(folder, 'a.txt'), 'utf8')).toBe('one\nthree\n');
    expect(model.requests.map(({ failures }) => failures)).toEqual([0, 0, 0, 0, 0, 1, 0, 0, 0]);
    const last = model.requests.at(-1)!;
    expect(last).toMatchObject({
      prompt: 'Count',
      key: 'any',
      cwd: folder,
      system: expect.stringContaining('You are'),
    });
    expect(last.tools).toContain(last.results[4]!.tool);
    expect(last.results.map((result) => result.text)).toEqual(
      [/modified|updated|Count/, /./, /two/, /./, /42/, /makes 8/, /makes 16/].map((x) => expect.stringMatching(x)),
    );

    model.play([{ shell: 'echo again' }, 'Again.']);
    expect(await run('Say "more"', true)).toContain('Again.');
    expect(model.requests.at(-1)).toMatchObject({
      prompt: 'Say "more"',
      results: [{ text: expect.stringContaining('again') }],
      earlier: [{ prompt: 'Count' }],
    });
  });

  it('counts the tokens that the script names', async () => {
    model.play({ say: 'Hello.', usage: { input: 4000, cached: 321, output: 987 } });
    const printed = await run('Hello');
    expect(printed).toMatch(program === 'codex' ? /"input_tokens":4321/ : /"input(_tokens)?":4000/);
    expect(printed).toMatch(/"output(_tokens)?":987/);
  });

  it('keeps its place when a full context is summed up', async () => {
    model.play([{ shell: 'echo 1' }, { shell: 'echo 2', usage: { input: 990_000 } }, { shell: 'echo 3' }, 'Enough.']);
    expect(await run('Count')).toContain('Enough.');
    expect(model.sideRequests).not.toEqual([]);
    expect(model.requests.map(({ prompt, results }) => prompt + results.length)).toEqual([
      'Count0',
      'Count1',
      'Count2',
      'Count3',
    ]);
  });

  it('tells of a failure that stays', async () => {
    model.play([{ fail: 400, message: 'No such model' }, 'Never said.']);
    expect(await run('Hello')).toContain('No such model');
  });
});

it('keeps side requests from the script, and hands on what a script throws', async () => {
  const own = await startStubModel(() => expect.fail('Wrong prompt'), 'A title');
  const ask = (tools: object[]) =>
    fetch(`${own.url}/v1/messages`, {
      method: 'POST',
      body: JSON.stringify({ tools, messages: [{ role: 'user', content: 'Hello' }] }),
    });
  expect(await (await ask([])).json()).toMatchObject({ content: [{ text: 'A title' }] });
  expect(own).toMatchObject({ requests: [], sideRequests: [{ prompt: 'Hello' }] });
  expect((await ask([{ name: 'Bash' }])).status).toBe(400);
  expect(own.stop).toThrow('Wrong prompt');
});
