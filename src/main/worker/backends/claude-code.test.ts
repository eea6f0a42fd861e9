import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { SUMMING_UP } from '../events/waiting-status';
import { newContext, replay } from '../fixtures/replay';
import { ClaudeCodeBackend } from './claude-code';
import { claudeArgs } from './claude-command';

const read = (lines: unknown[], stderr = '') => replay(new ClaudeCodeBackend(), lines, newContext(stderr));
const stream = (event: object) => ({ type: 'stream_event', event });
const messageStart = (id?: string) => stream({ type: 'message_start', message: { id } });
const delta = (index: number, piece: object) => stream({ type: 'content_block_delta', index, delta: piece });
const say = (text: string) => delta(0, { type: 'text_delta', text });
const toolStart = (index: number, id: string, name: string, input = {}) =>
  stream({ type: 'content_block_start', index, content_block: { type: 'tool_use', id, name, input } });
const input = (index: number, partial_json: string) => delta(index, { type: 'input_json_delta', partial_json });
const blockStop = (index: number) => stream({ type: 'content_block_stop', index });
const snapshot = (id: string | undefined, ...content: object[]) => ({ type: 'assistant', message: { id, content } });
const text = (value: string) => ({ type: 'text', text: value });
const toolResult = (tool_use_id: string, content: unknown, is_error = false) => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id, content, is_error }] },
});

describe('tool calls', () => {
  it('keeps several calls of one message apart while their inputs come in mixed', () => {
    const events = read([
      messageStart('m1'),
      toolStart(1, 'a', 'Bash'),
      toolStart(2, 'b', 'Edit'),
      input(1, '{"command":"echo '),
      input(2, '{"file_path":"/x","old_string":"{a}'),
      input(1, '}"'),
      input(2, '","new_string":"b"}'),
      input(1, '}'),
      blockStop(1),
      blockStop(2),
      snapshot('m1', { type: 'tool_use', id: 'a', name: 'Bash', input: { command: 'echo }' } }),
      snapshot('m1', { type: 'tool_use', id: 'b', name: 'Edit', input: { file_path: '/x' } }),
      toolResult('b', 'updated'),
      toolResult('a', [{ type: 'text', text: '}' }]),
    ]);
    expect(events).toEqual([
      { kind: 'tool_start', callId: 'a', name: 'Bash', detail: 'Bash' },
      { kind: 'tool_start', callId: 'b', name: 'Edit', detail: 'Edit' },
      { kind: 'tool_start', callId: 'b', name: 'Edit', detail: '/x', path: '/x' },
      { kind: 'tool_start', callId: 'a', name: 'Bash', detail: 'echo }' },
      { kind: 'tool_done', callId: 'b', name: 'Edit', detail: 'updated', path: '/x' },
      { kind: 'tool_done', callId: 'a', name: 'Bash', detail: '$ echo }\n\n}' },
    ]);
  });

  it('shows the diff of an edit, and none of an edit that failed', () => {
    const write = { type: 'tool_use', id: 'w', name: 'Write', input: { file_path: '/x', content: 'a\n' } };
    const [, done] = read([snapshot('m', write), toolResult('w', 'ok')]);
    expect(done).toMatchObject({ kind: 'tool_done', path: '/x', diffPatch: expect.stringContaining('\n+a') });
    const [, failed] = read([snapshot('m', write), toolResult('w', 'PreToolUse:Write hook error: No.', true)]);
    const told = { kind: 'tool_done', callId: 'w', name: 'Write', detail: 'No.', path: '/x', isError: true };
    expect(failed).toEqual({ ...told, notDone: 'No.' });
  });

  it('names to-do lists, questions and outside tools', () => {
    const call = (name: string, args: object) =>
      read([snapshot('m', { type: 'tool_use', id: 'c', name, input: args })])[0];
    expect(call('TaskList', { todos: [{ content: 'a' }] })).toMatchObject({
      name: 'todo',
      detail: '1 todo · 1 pending',
    });
    expect(call('ask_user', { question: 'Go on?' })).toMatchObject({
      name: 'AskUserQuestion',
      questions: [{ id: 'q-1' }],
    });
    expect(call('WebSearch', { query: 'Go on?' })).toEqual({
      kind: 'tool_start',
      callId: 'c',
      name: 'WebSearch',
      detail: '{"query":"Go on?"}',
    });
    expect(call('mcp__Sentry__find', { q: 1 })).toMatchObject({ integration: { provider: 'sentry', tool: 'find' } });
    const noted = call('Remember', { content: 'x'.repeat(500), title: 'Banks rest on Sundays' });
    expect(JSON.parse((noted as { detail: string }).detail)).toMatchObject({ title: 'Banks rest on Sundays' });
  });

  it('announces calls from progress lines once, and ends calls that it never saw begin', () => {
    const progress = (ids: object) => ({ type: 'tool_progress', tool_name: 'Bash', ...ids });
    const events = read([
      progress({ tool_use_id: 'x-heartbeat-1' }),
      progress({ tool_use_id: 'x-heartbeat-1', parent_tool_use_id: 'p' }),
      progress({ tool_use_id: 'p' }),
      toolResult('p', 'ok'),
      toolResult('p', 'again'),
    ]);
    expect(
      events.map((event) => [event.kind, 'name' in event && event.name, 'detail' in event && event.detail]),
    ).toEqual([
      ['tool_start', 'Bash', 'Bash'],
      ['tool_done', 'Bash', 'ok'],
      ['tool_done', 'tool', 'again'],
    ]);
  });
});

describe('the reply', () => {
  const texts = (lines: unknown[]) =>
    read(lines).map((event) => ('text' in event ? [event.kind, event.text] : event.kind));

  it('sets messages apart and lets each whole text correct only its own pieces', () => {
    expect(
      texts([
        messageStart('m1'),
        say('On'),
        say('e'),
        snapshot('m1', text('One.')),
        messageStart('m2'),
        say('Two'),
        snapshot('m1', text('Late change')),
        snapshot(undefined, text('Two!')),
        messageStart(),
        say('Three'),
        messageStart(),
        say('Four'),
      ]),
    ).toEqual([
      ['assistant_delta', 'On'],
      ['assistant_delta', 'One'],
      ['assistant_final', 'One.'],
      ['assistant_delta', 'One.\n\nTwo'],
      ['assistant_final', 'One.\n\nTwo'],
      ['assistant_final', 'One.\n\nTwo!'],
      ['assistant_delta', 'One.\n\nTwo!\n\nThree'],
      ['assistant_delta', 'One.\n\nTwo!\n\nThree\n\nFour'],
    ]);
  });

  it('keeps every text of a message that speaks again after a tool call', () => {
    const textStart = stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    const call = (id: string) => snapshot('m1', { type: 'tool_use', id, name: 'Bash', input: { command: 'ls' } });
    const spoken = (value: string) => [textStart, say(value), snapshot('m1', text(value))];
    const lines = [
      ...spoken('See '),
      ...spoken('here:'),
      toolStart(2, 'a', 'Bash'),
      call('a'),
      ...spoken('And again:'),
      call('b'),
    ];
    const replies = texts([messageStart('m1'), ...lines, snapshot('m1', text('Done.'))]).filter(
      ([kind]) => kind === 'assistant_final',
    );
    expect(replies.map(([, reply]) => reply)).toEqual([
      'See ',
      'See here:',
      'See here:\n\nAnd again:',
      'See here:\n\nAnd again:\n\nDone.',
    ]);
  });

  it('leaves out what helpers say to the agent, not what they do', () => {
    const byHelper = (line: object) => ({ ...line, parent_tool_use_id: 'task' });
    const events = texts([
      messageStart('m1'),
      say('One'),
      byHelper(snapshot('h1', { type: 'thinking', thinking: 'hm' }, text('I will look.'))),
      byHelper(snapshot('h1', { type: 'tool_use', id: 'a', name: 'Bash', input: { command: 'ls' } })),
      say(' two'),
      byHelper(toolResult('a', 'ok')),
      snapshot('m1', text('One two')),
    ]);
    expect(events).toEqual([
      ['assistant_delta', 'One'],
      'tool_start',
      ['assistant_delta', 'One two'],
      'tool_done',
      ['assistant_final', 'One two'],
    ]);
  });

  it('takes back a text that a lost connection has cut off, once its message comes again', () => {
    const textStart = stream({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } });
    const cutOff = { ...stream({ type: 'message_stop' }), abandoned_blocks: { from_block_index: 0 } };
    const whole = [messageStart('m1'), textStart, say('One.'), snapshot('m1', text('One.'))];
    const half = [messageStart('m2'), textStart, say('Two and'), cutOff];
    const replies = (...lines: unknown[]) => texts([...whole, ...half, ...lines]).slice(2);
    expect(replies()).toEqual([['assistant_delta', 'One.\n\nTwo and']]);
    expect(replies(messageStart('m3'), textStart, say('Two'))).toEqual([
      ['assistant_delta', 'One.\n\nTwo and'],
      'cut_off',
      ['assistant_delta', 'One.\n\nTwo and\n\nTwo'],
    ]);
    // When the vendor is overloaded it comes in one piece.
    expect(replies(snapshot('m3', text('Two and three.')))).toContain('cut_off');
    // Only a call was cut off.
    expect(texts([...whole, cutOff, messageStart('m2')])).not.toContain('cut_off');
  });

  it('adds only the line breaks that are missing between messages', () => {
    const second = (first: string) => texts([messageStart('a'), say(first), messageStart('b'), say('b')]).at(-1)?.[1];
    expect(['a', 'a\n', 'a\n\n'].map(second)).toEqual(['a\n\nb', 'a\n\nb', 'a\n\nb']);
  });

  it('builds one thought for each thinking block', () => {
    const thinkingStart = stream({
      type: 'content_block_start',
      index: 0,
      content_block: { type: 'thinking', thinking: '' },
    });
    const think = (thinking: string) => delta(0, { type: 'thinking_delta', thinking });
    const whole = snapshot('m', { type: 'thinking', thinking: 'a b' });
    expect(texts([thinkingStart, think('a '), think('b'), whole, thinkingStart, think('c'), whole])).toEqual([
      ['thinking_delta', 'a '],
      ['thinking_delta', 'a b'],
      ['thinking_delta', 'c'],
      ['thinking_final', 'a b'],
    ]);
  });
});

describe('the end', () => {
  it.each<[string, object, string, object]>([
    ['a limit', { subtype: 'error_max_turns' }, '', { message: 'Claude Code error (error_max_turns)' }],
    [
      'a limit, reached after paid work',
      { subtype: 'error_max_turns', usage: { input_tokens: 70, output_tokens: 9 }, total_cost_usd: 0.2 },
      '',
      {
        message: 'Claude Code error (error_max_turns)',
        usage: expect.objectContaining({ inputTokens: 70, outputTokens: 9, costUsd: 0.2 }),
      },
    ],
    ['no reason', { is_error: true }, '', { message: 'Claude Code error (unknown)' }],
    ['error output', { is_error: true }, 'boom', { message: 'boom' }],
    [
      'an answer after a call that “auto mode” couldn’t check',
      { subtype: 'success', is_error: true, terminal_reason: 'completed', result: 'My plan.', errors: ['Unchecked'] },
      '',
      { result: 'My plan.' },
    ],
    [
      'no sign-in',
      { is_error: true, result: 'NOT LOGGED IN · Please run /login' },
      '',
      { message: expect.stringContaining('usable login'), code: 'needs_key' },
    ],
    [
      'the sums of its whole conversation beside its own',
      {
        result: 'ok',
        usage: { input_tokens: 70, output_tokens: 9 },
        total_cost_usd: 5,
        model_usage_since_last_result: {
          opus: {
            inputTokens: 70,
            outputTokens: 9,
            cacheReadInputTokens: 4,
            cacheCreationInputTokens: 2,
            costUSD: 0.2,
          },
          haiku: { inputTokens: 30, outputTokens: 1, costUSD: 0.05 },
        },
      },
      '',
      {
        result: 'ok',
        usage: {
          inputTokens: 100,
          outputTokens: 10,
          cacheReadTokens: 4,
          cacheWriteTokens: 2,
          costUsd: 0.25,
          contextTokens: 0,
        },
      },
    ],
    [
      'no cost',
      { result: 'ok', usage: {}, total_cost_usd: 0 },
      '',
      {
        result: 'ok',
        usage: { inputTokens: 0, outputTokens: 0, cacheReadTokens: 0, cacheWriteTokens: 0, contextTokens: 0 },
      },
    ],
  ])('with %s', (_, line, stderr, end) => {
    const context = newContext(stderr);
    const events = replay(new ClaudeCodeBackend(), [{ type: 'result', session_id: 's', ...line }], context);
    expect(events).toEqual([
      { kind: 'session', sessionId: 's' },
      { kind: 'result' in end ? 'done' : 'error', ...end },
    ]);
    expect(context.gotTerminalEvent.value).toBe(true);
  });
});

describe('the command line', () => {
  let runDir = '';
  beforeEach(() => {
    runDir = mkdtempSync(join(tmpdir(), 'claude-args-'));
  });
  afterEach(() => rmSync(runDir, { recursive: true }));

  it('keeps the secrets of tool servers and of the gate in files of the owner', () => {
    const args = claudeArgs({
      prompt: '-v',
      modelId: 'opus',
      sessionId: 's',
      mode: 'agent',
      cwd: '/x',
      runDir,
      mcpServers: { room: { url: 'http://127.0.0.1/mcp', headers: { Authorization: 'Bearer secret-1' } } },
      gate: { url: 'http://127.0.0.1/gate', token: 'secret-2' },
    });
    const [mcp, settings] = [join(runDir, 'mcp.json'), join(runDir, 'settings.json')];
    const start = ['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
    const work = ['--dangerously-skip-permissions', '--append-system-prompt', expect.any(String)];
    const chosen = [...work, '--model', 'opus', '--resume', 's'];
    expect(args).toEqual([...start, ...chosen, '--mcp-config', mcp, '--settings', settings, '--', '-v']);
    expect(JSON.parse(readFileSync(mcp, 'utf8')).mcpServers.room).toEqual({
      type: 'http',
      url: 'http://127.0.0.1/mcp',
      timeout: 604_800_000,
      headers: { Authorization: 'Bearer secret-1' },
    });
    expect(statSync(mcp).mode & 0o777).toBe(0o600);
    expect(readFileSync(settings, 'utf8')).not.toContain('secret');
  });

  it('has the run’s key hold over those of the person’s own settings', () => {
    const options = { prompt: 'Hi', modelId: 'auto', sessionId: null, mode: 'agent' as const, cwd: '/x', runDir };
    const settingsFor = (env: Record<string, string>) => {
      const args = claudeArgs({ ...options, env });
      return args.includes('--settings') && JSON.parse(readFileSync(args[args.indexOf('--settings') + 1]!, 'utf8'));
    };
    const write = (own: object) => writeFileSync(join(runDir, 'settings.json'), JSON.stringify(own));
    vi.stubEnv('CLAUDE_CONFIG_DIR', runDir);
    onTestFinished(() => void vi.unstubAllEnvs());
    const withKey = { ANTHROPIC_API_KEY: 'team-key' };
    write({ model: 'opus', env: { EDITOR: 'vi' } });
    expect(settingsFor(withKey)).toBe(false);
    const own = { env: { ANTHROPIC_API_KEY: 'own', ANTHROPIC_AUTH_TOKEN: 'own' }, apiKeyHelper: 'cat key' };
    write(own);
    expect(settingsFor({ ANTHROPIC_API_KEY: '' })).toBe(false);
    expect(settingsFor(withKey)).toEqual({
      env: { ANTHROPIC_API_KEY: 'team-key', ANTHROPIC_AUTH_TOKEN: '' },
      apiKeyHelper: '',
    });
    const proxy = { ANTHROPIC_BASE_URL: 'http://proxy' };
    write({ env: proxy });
    expect(settingsFor(withKey)).toBe(false);
    write({ env: { ...proxy, ANTHROPIC_MODEL: 'theirs', CLAUDE_CODE_USE_BEDROCK: '1', EDITOR: 'vi' } });
    expect(settingsFor(withKey)).toEqual({
      env: { ANTHROPIC_BASE_URL: '', ANTHROPIC_MODEL: '', CLAUDE_CODE_USE_BEDROCK: '' },
    });
  });
});

it('tells a failure once, which older versions also give as a reply', () => {
  const content = [{ type: 'text', text: 'API Error: 400 nope' }];
  const lines = [
    { type: 'assistant', message: { id: 'm', model: '<synthetic>', content } },
    { type: 'result', subtype: 'success', is_error: true, result: 'API Error: 400 nope' },
  ];
  expect(replay(new ClaudeCodeBackend(), lines)).toEqual([{ kind: 'error', message: 'API Error: 400 nope' }]);
});

it('gives up at the third refusal of its key in a row', () => {
  const retry = (error_status: number) => ({
    type: 'system',
    subtype: 'api_retry',
    attempt: 1,
    max_retries: 10,
    error_status,
  });
  const kinds = (...statuses: number[]) => replay(new ClaudeCodeBackend(), statuses.map(retry)).map(({ kind }) => kind);
  expect(kinds(401, 401, 529, 401, 401)).toEqual(Array(5).fill('status'));
  expect(kinds(401, 401, 401, 401)).toEqual(['status', 'status', 'error']);
});

it('says once that it sums the conversation up', () => {
  const status = (more: object) => ({ type: 'system', subtype: 'status', session_id: 's', ...more });
  const summing = [0, 900, 1800].map((length) => status({ status: 'compacting', compact_output_chars: length }));
  expect(read([status({ status: 'requesting' }), ...summing, status({ status: null })])).toEqual([SUMMING_UP]);
});

it('measures the context by the agent’s own last call, not by a helper’s or by the sums', () => {
  const call = (input_tokens: number, parent_tool_use_id?: string) => ({
    type: 'assistant',
    parent_tool_use_id,
    message: { model: 'big', usage: { input_tokens, cache_read_input_tokens: 20, cache_creation_input_tokens: 3 } },
  });
  const modelUsage = { small: { contextWindow: 10 }, big: { contextWindow: 1000 } };
  const events = read([
    call(50),
    call(100),
    call(7, 'task'),
    { type: 'result', usage: { input_tokens: 157 }, modelUsage },
  ]);
  expect(events).toMatchObject([{ usage: { inputTokens: 157, contextTokens: 123, contextWindowTokens: 1000 } }]);
});

it('tells how large the conversation was before and after it was summed up', () => {
  const events = read([
    { type: 'system', subtype: 'init', session_id: 's', model: 'big' },
    { type: 'system', subtype: 'compact_boundary', compact_metadata: { pre_tokens: 84_000, post_tokens: 2600 } },
    { type: 'result', result: '', usage: { input_tokens: 0 }, modelUsage: { big: { contextWindow: 200_000 } } },
  ]);
  expect(events.slice(1)).toMatchObject([
    { kind: 'compacted', before: 84_000, after: 2600 },
    { kind: 'done', usage: { contextTokens: 2600, contextWindowTokens: 200_000 } },
  ]);
});

describe('a command that the last run left in the background', () => {
  it('doesn’t end the next run before its prompt is read', () => {
    const result = { type: 'result', subtype: 'success', is_error: false };
    const events = read([
      { ...result, result: '', num_turns: 0, origin: { kind: 'task-notification' } },
      snapshot('m1', text('The answer.')),
      { ...result, result: 'The answer.', num_turns: 1 },
    ]);
    expect(events).toEqual([
      { kind: 'assistant_final', text: 'The answer.' },
      { kind: 'done', result: 'The answer.' },
    ]);
  });
});
