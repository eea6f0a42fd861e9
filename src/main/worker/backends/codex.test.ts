import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { ONLY_GIVEN_KEYS } from '../../../common/agent-tools';
import type { BackendBuildOptions } from '../backend';
import { newContext, replay } from '../fixtures/replay';
import { CodexBackend } from './codex';

const item = (stage: string, type: string, fields: object = {}) => ({
  type: `item.${stage}`,
  item: { id: '1', type, ...fields },
});
const read = (...lines: unknown[]) => replay(new CodexBackend(), lines);

it('takes the last message as the answer, however short', () => {
  const message = (stage: string, text: string) => item(stage, 'agent_message', { text });
  const usage = { input_tokens: 5, cached_input_tokens: 7, output_tokens: '3' };
  const events = read(
    message('updated', 'Looking'),
    message('completed', 'Looking around.'),
    message('updated', 'Done'),
    message('completed', 'Done.'),
    { type: 'turn.completed', usage },
  );
  expect(events).toEqual([
    { kind: 'assistant_delta', text: 'Looking' },
    { kind: 'assistant_final', text: 'Looking around.' },
    { kind: 'assistant_final', text: 'Done.' },
    {
      kind: 'done',
      result: 'Done.',
      usage: { inputTokens: 0, outputTokens: 3, cacheReadTokens: 7, cacheWriteTokens: 0 },
    },
  ]);
});

it('names its conversation only once that takes the prompt in', () => {
  const named = { type: 'thread.started', thread_id: 't1' };
  expect(read(named)).toEqual([]);
  expect(read(named, { type: 'turn.started' })).toEqual([{ kind: 'session', sessionId: 't1' }]);
});

describe('what a call says at its end', () => {
  const run = (fields: object) => item('completed', 'command_execution', { command: 'ls', ...fields });
  const mcp = (fields: object) => item('completed', 'mcp_tool_call', { server: 'sentry', tool: 'find', ...fields });
  it.each<[string, unknown, object]>([
    ['output', run({ aggregated_output: 'a\n' }), { name: 'Bash', detail: '$ ls\n\na' }],
    ['no output', run({ aggregated_output: '' }), { name: 'Bash', detail: 'Done' }],
    ['no output field', run({}), { name: 'Bash', detail: 'ls' }],
    ['a command in its shell', run({ command: '/bin/sh -c "echo \\"a\\""' }), { detail: 'echo "a"' }],
    [
      'a result',
      mcp({ result: { content: [{ text: 'a' }, {}, { text: 'b' }] } }),
      { name: 'mcp__sentry__find', detail: 'a\nb', integration: { provider: 'sentry' } },
    ],
    ['a failure', mcp({ error: { message: 'No access' }, result: 'x' }), { detail: 'No access' }],
    ['an exit code', run({ exit_code: 3 }), { isError: true }],
    ['a refused call', mcp({ status: 'failed' }), { isError: true }],
    ['a refused edit', item('completed', 'file_change', { status: 'failed' }), { isError: true }],
    ['arguments only', mcp({ arguments: { q: 1 } }), { detail: '{"q":1}' }],
    [
      'a file',
      item('completed', 'file_change', { changes: [{ path: ' /x ' }] }),
      { name: 'Edit', detail: '/x', path: '/x' },
    ],
    [
      'a to-do list',
      item('updated', 'todo_list', {
        items: [
          { text: 'a', completed: true },
          { text: 'b', completed: false },
          { text: 'c', status: 'later' },
        ],
      }),
      {
        name: 'todo',
        detail: '3 todos',
        todos: [
          { id: 'todo-0', content: 'a', status: 'completed' },
          { id: 'todo-1', content: 'b', status: 'pending' },
          { id: 'todo-2', content: 'c', status: 'pending' },
        ],
      },
    ],
  ])('%s', (_, line, done) => {
    expect(read(line)).toMatchObject([{ kind: 'tool_done', callId: '1', ...done }]);
  });
});

it('tells of each file that a patch changes', () => {
  const changes = [{ path: '/a' }, { path: '/b' }, { path: '/a' }];
  const told = read(item('started', 'file_change', { changes }), item('completed', 'file_change', { changes }));
  const calls = [
    { callId: '1', path: '/a' },
    { callId: '1:1', path: '/b' },
  ];
  expect(told).toMatchObject(
    ['tool_start', 'tool_done'].flatMap((kind) => calls.map((call) => ({ kind, name: 'Edit', ...call }))),
  );
});

it('tells what only its session file says of this run: a summary, the model and how full its context is', async () => {
  const home = mkdtempSync(join(tmpdir(), 'codex-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const env = { CODEX_HOME: home };
  const say = (backend: CodexBackend) =>
    backend.parseLine(item('completed', 'agent_message', { text: 'On I go.' }), { ...newContext(), env });
  const first = new CodexBackend();
  first.parseLine({ type: 'thread.started', thread_id: 't1' }, { ...newContext(), env });
  expect(say(first)).toHaveLength(1);
  mkdirSync(join(home, 'sessions'));
  const write = (...lines: object[]) =>
    appendFileSync(
      join(home, 'sessions', 'rollout-t1.jsonl'),
      lines.map((line) => `${JSON.stringify(line)}\n`).join(''),
    );
  const result = { type: 'response_item', payload: { output: '{"type":"compacted"}' } };
  write({ type: 'turn_context', payload: { model: 'gpt-5' } }, result, { type: 'compacted', payload: {} }, result);
  await vi.waitFor(() =>
    expect(say(first)).toEqual([{ kind: 'compacted' }, { kind: 'assistant_final', text: 'On I go.' }]),
  );
  expect(say(first)).toHaveLength(1);

  const second = new CodexBackend();
  const options = {
    prompt: 'And now?',
    modelId: 'auto',
    sessionId: 't1',
    mode: 'agent',
    cwd: home,
    runDir: home,
  } as const;
  await second.prepare(options, { kind: 'codex', command: 'codex', path: '/codex' }, env);
  const info = { last_token_usage: { total_tokens: 1264 }, model_context_window: 9000 };
  write({ type: 'event_msg', payload: { type: 'token_count', info } });
  expect(say(second)).toHaveLength(1);
  const usage = { input_tokens: 10, cached_input_tokens: 4, output_tokens: 2 };
  expect(replay(second, [{ type: 'turn.completed', usage }])).toMatchObject([
    { kind: 'done', usage: { inputTokens: 6, outputTokens: 2, contextTokens: 1264, contextWindowTokens: 9000 } },
  ]);
});

it('ends a run also where its session files can’t be read', () => {
  const home = mkdtempSync(join(tmpdir(), 'codex-home-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  writeFileSync(join(home, 'sessions'), 'no folder');
  const context = { ...newContext(), env: { CODEX_HOME: home } };
  const lines = [
    { type: 'thread.started', thread_id: 't1' },
    { type: 'turn.completed', usage: { output_tokens: 2 } },
  ];
  expect(replay(new CodexBackend(), lines, context)).toMatchObject([{ kind: 'done', usage: { outputTokens: 2 } }]);
});

it('tells failures in words', () => {
  const context = newContext('stream closed');
  expect(replay(new CodexBackend(), [{ type: 'turn.failed', error: {} }], context)).toEqual([
    { kind: 'error', message: 'stream closed' },
  ]);
  expect(context.gotTerminalEvent.value).toBe(true);
  expect(read({ type: 'error' })).toEqual([{ kind: 'error', message: 'Codex error' }]);
  const message = 'unexpected status 401: {"error":{"type":"auth","message":"Wrong key"}}, url: x';
  expect(read({ type: 'error', message })).toEqual([
    { kind: 'error', message: 'unexpected status 401: Wrong key, url: x' },
  ]);
});

it.each([
  'Missing bearer or basic authentication in header, url: https://x/v1/responses',
  ', url: https://x/v1/responses',
  '',
])('says where to sign in when nobody has (“%s”)', (details) => {
  const message = `unexpected status 401 Unauthorized: ${details}`;
  expect(read({ type: 'turn.failed', error: { message } })).toEqual([
    { kind: 'error', message: expect.stringContaining('Run `codex login`'), code: 'needs_key' },
  ]);
});

it('does not take a lost connection to the model for the end of the run', () => {
  const context = newContext();
  const line = { type: 'error', message: 'Reconnecting... 1/5 (stream disconnected before completion)' };
  expect(replay(new CodexBackend(), [line], context)).toEqual([
    { kind: 'status', text: 'The model can’t be reached. Trying again, 1 of 5…' },
  ]);
  expect(context.gotTerminalEvent.value).toBe(false);
});

describe('the command line', () => {
  const options: BackendBuildOptions = {
    prompt: 'Hello',
    modelId: 'auto',
    sessionId: null,
    mode: 'plan',
    cwd: ' /x ',
    runDir: '/none',
  };
  const build = (more: Partial<BackendBuildOptions>) => new CodexBackend().buildArgs({ ...options, ...more });
  const start = [
    'exec',
    '--json',
    '--cd',
    '/x',
    '--skip-git-repo-check',
    '--sandbox',
    'read-only',
    '-c',
    'tools.update_plan.enabled=true',
    '-c',
    'allow_login_shell=false',
  ];

  it('ends with the prompt, which is never read as an option or a command', () => {
    expect(build({})).toEqual([...start, 'Hello']);
    expect(build({ sessionId: 's' })).toEqual([...start, 'resume', 's', 'Hello']);
    expect(build({ prompt: '-v' })).toEqual([...start, '--', '-v']);
    expect(build({ prompt: 'review' })).toEqual([...start, '--', 'review']);
    expect(build({ env: { [ONLY_GIVEN_KEYS]: '1' } })).toContain('model_provider="openai"');
  });

  it('leaves out a configuration for another vendor where only the run’s own key counts', () => {
    const home = mkdtempSync(join(tmpdir(), 'codex-home-'));
    vi.stubEnv('CODEX_HOME', home);
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(home, { recursive: true });
    });
    const isLeftOut = (config: string, env: Record<string, string> = { [ONLY_GIVEN_KEYS]: '1' }) => {
      writeFileSync(join(home, 'config.toml'), config);
      return build({ env }).includes('--ignore-user-config');
    };
    const other = 'model = "theirs"\nmodel_provider = "theirs"\n';
    expect(isLeftOut(other)).toBe(true);
    expect(isLeftOut(other, {})).toBe(false);
    expect(isLeftOut('model_provider = "openai"\n[profiles.a]\nmodel_provider = "theirs"\n')).toBe(false);
  });

  it('asks before each call but those to our own servers', () => {
    const home = mkdtempSync(join(tmpdir(), 'codex-gate-'));
    onTestFinished(() => rmSync(home, { recursive: true }));
    vi.stubEnv('HOME', home);
    const gate = { url: 'http://x', token: 'any', coversServers: true };
    const line = build({ gate, runDir: home }).join(' ');
    const matcher = new RegExp(/matcher="([^"]+)"/.exec(line)![1]!);
    const asks = (server: string) => matcher.test(`mcp__${server}__find`);
    expect(['orders', 'plove', 'plove_rooms', 'plove_room', 'plove_hub'].filter(asks)).toEqual([
      'orders',
      'plove',
      'plove_rooms',
    ]);
  });

  it('hands over the headers of tool servers by environment', () => {
    const mcpServers = {
      'a b.c': { url: 'http://x/"', headers: { Authorization: 'secret', 'x-key': 'other' } },
      plain: { url: 'http://y', headers: {} },
    };
    const args = build({ mcpServers });
    expect(args.slice(start.length, -1)).toEqual([
      '-c',
      'mcp_servers.a_b_c.url="http://x/\\""',
      ...['-c', 'mcp_servers.a_b_c.tool_timeout_sec=604800', '-c', 'mcp_servers.a_b_c.required=true'],
      '-c',
      'mcp_servers.a_b_c.env_http_headers={"Authorization"="PLOVE_MCP_0_AUTHORIZATION", "x-key"="PLOVE_MCP_1_X_KEY"}',
      '-c',
      'mcp_servers.plain.url="http://y"',
      ...['-c', 'mcp_servers.plain.tool_timeout_sec=604800', '-c', 'mcp_servers.plain.required=true'],
    ]);
    expect(new CodexBackend().buildEnv({ ...options, mcpServers })).toEqual({
      PLOVE_MCP_0_AUTHORIZATION: 'secret',
      PLOVE_MCP_1_X_KEY: 'other',
    });
  });
});
