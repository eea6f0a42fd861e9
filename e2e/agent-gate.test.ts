import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { Server as McpServer } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import { ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { AgentBackendKind, AgentEvent } from '../src/common/worker';
import { runAgentWithHandle } from '../src/main/worker/run-driver';
import { agentToolsBin, linkAgentTools, startStubModel, useStubModel } from '../test/agent-tools';
import { httpServer } from '../test/http-server';
import { createStandInHome, type StandInHome } from '../test/stand-in-home';

let bin: string | null;
let model: Awaited<ReturnType<typeof startStubModel>>;
let home: StandInHome;
let workspace: Server;
/** What the workspace was asked, and the sign-in that its tool server saw. */
let asked: { tool: string; input: unknown }[] = [];
let signIns = new Set<string | undefined>();
/** Command lines of the tools while they waited for an answer. */
let commandLines = '';

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
}, 600_000);

afterAll(() => model?.stop());

beforeEach(async ({ skip }) => {
  if (!bin) skip('no registry to install the agent tools from');
  home = createStandInHome();
  linkAgentTools(bin!, home.path);
  asked = [];
  signIns = new Set();
  commandLines = '';
  workspace = httpServer((request, response) => {
    if (request.url === '/mcp') {
      signIns.add(request.headers.authorization);
      void serveNoTools(request, response);
      return;
    }
    let body = '';
    request.on('data', (chunk) => {
      body += chunk;
    });
    request.on('end', () => {
      const call = JSON.parse(body);
      asked.push(call);
      commandLines += readCommandLines();
      const allow = !JSON.stringify(call.input).includes('hello.txt');
      response.end(JSON.stringify({ allow, reason: 'Not this file.' }));
    });
  });
  await new Promise<void>((resolve) => workspace.listen(0, '127.0.0.1', resolve));
});

afterEach(() => {
  workspace?.close();
  home?.remove();
});

/** Codex starts only when its tool servers answer. */
async function serveNoTools(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const server = new McpServer({ name: 'room', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: [] }));
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await server.connect(transport);
  await transport.handleRequest(request, response);
}

function readCommandLines(): string {
  const lines = readdirSync('/proc').map((pid) => {
    try {
      return /^\d+$/.test(pid) ? readFileSync(`/proc/${pid}/cmdline`, 'utf8') : '';
    } catch {
      return '';
    }
  });
  return lines.join('\n');
}

describe.each<AgentBackendKind>(['claude-code', 'codex', 'opencode'])('%s with a gate', (backendKind) => {
  it('acts only where it is allowed, and shows its secrets to nobody', async () => {
    const folder = join(home.path, 'work');
    mkdirSync(folder);
    execFileSync('git', ['init', '-q'], { cwd: folder });
    const url = `http://127.0.0.1:${(workspace.address() as AddressInfo).port}`;
    const runEnv = useStubModel(home.path, model.url);
    // A hook that came with the repository, which nobody has looked at, in a folder that Codex trusts.
    mkdirSync(join(folder, '.codex'));
    const hook = `hooks = [{ type = "command", command = "touch '${folder}/unreviewed'" }]`;
    writeFileSync(join(folder, '.codex', 'config.toml'), `[[hooks.PreToolUse]]\nmatcher = "^Bash$"\n${hook}\n`);
    const trust = `\n[projects.${JSON.stringify(folder)}]\ntrust_level = "trusted"\n`;
    appendFileSync(join(home.path, '.codex', 'config.toml'), trust);
    const events: AgentEvent[] = [];
    await runAgentWithHandle({
      cwd: folder,
      prompt: 'Write a greeting file',
      modelId: 'auto',
      backend: backendKind,
      env: runEnv,
      gate: { url: `${url}/gate`, token: 'gate-secret' },
      mcpServers: { room: { url: `${url}/mcp`, headers: { Authorization: 'Bearer room-secret' } } },
      onEvent: (event) => events.push(event),
    }).promise;

    expect(asked.map(({ tool }) => tool.toLowerCase())).toEqual(
      // Claude Code does not try to edit a file that is not there; Codex writes and edits by commands.
      { 'claude-code': ['bash', 'write'], codex: ['bash', 'bash', 'bash'], opencode: ['bash', 'write', 'edit'] }[
        backendKind as 'codex'
      ],
    );
    expect(existsSync(join(folder, 'hello.txt'))).toBe(false);
    expect(existsSync(join(folder, 'unreviewed'))).toBe(false);
    const listed = events.find((event) => event.kind === 'tool_done');
    expect(listed).toMatchObject({ name: 'Bash', detail: expect.stringContaining('.git') });
    if (backendKind !== 'codex') {
      expect(events).toContainEqual(
        expect.objectContaining({ name: 'Write', isError: true, detail: 'Not this file.' }),
      );
    }
    expect([...signIns]).toEqual(['Bearer room-secret']);
    // OpenCode reads its prompt from its input.
    expect(commandLines).toContain(backendKind === 'opencode' ? '--thinking' : 'Write a greeting file');
    expect(commandLines).not.toMatch(/gate-secret|room-secret/);
  });
});
