/*
 * Table-driven checks of how one tool message becomes a row in the chat. Each case builds a small
 * message and runs it through the integration lookup, the entry builder or the input and output
 * splitter, then compares plain values, so nothing is rendered. The tables hold the agreed
 * readings of tool names and content, including cut-off JSON, terminal codes and quoted shells. A
 * change to the parsing order in the code under test shows up here as a changed row.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../../common/chat';
import { normalizeIntegrationId } from '../../../../common/tool-names';
import { captionOf, chatMessageToToolCallEntry, isEditDiff, toolCallIo } from './tool-call-entry';
import { resolveToolIntegration } from './tool-integration';

/**
 * A finished call without content. `more` is spread last, so a case can override the defaults or
 * add fields such as `diffPatch` and `integration`.
 */
const call = (toolName: string, content = '', more: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 'c',
  roomId: 'r',
  ts: 0,
  role: 'tool',
  status: 'done',
  toolName,
  content,
  ...more,
});
/**
 * The file lies in one folder on purpose: with `docs/` taken out, the path is the bare file name,
 * which the title already shows.
 */
const PATCH =
  'diff --git a/docs/guide.md b/docs/guide.md\n--- a/docs/guide.md\n+++ b/docs/guide.md\n@@ -1 +1 @@\n-a\n+b';

// Columns: tool name, content, provider and tool reached, category, title, caption. An empty third
// column means that no integration was found. A hub call is named by the tool inside its
// arguments, but cut-off JSON such as `{"name":"gmail__` or a blank provider leaves it with the
// hub itself. The `constructor` row guards the lookups by name: plain objects inherit a property
// called that, so an object literal used as a table would return a function for it.
test.each([
  ['mcp__linear__create_issue', '', 'linear create_issue', 'linear', 'Create Issue', 'Linear'],
  ['mcp__plove_hub__call_tool', '{"name":"gmail__send_email"}', 'gmail send_email', 'gmail', 'Send Email', 'Gmail'],
  ['mcp__plove_hub__call_tool', '{"name":"gmail__', 'plove call_tool', 'plove', 'Call Tool', 'Nuvra'],
  ['mcp__plove_hub__search_tools', '{"provider":"Slack"}', 'slack search_tools', 'slack', 'Search Tools', 'Slack'],
  ['search_tools', '{"provider":" "}', 'plove search_tools', 'plove', 'Search Tools', 'Nuvra'],
  ['linear__create_issue', '', 'linear create_issue', 'linear', 'Create Issue', 'Linear'],
  ['github__createIssue', '', 'github createIssue', 'github', 'Create Issue', 'GitHub'],
  ['plove_room_spawn_issue', '', 'plove spawn_issue', 'plove', 'Spawn Issue', 'Nuvra'],
  ['board_post', '', 'plove board_post', 'plove', 'Board Post', 'Nuvra'],
  ['plove_handoff_to_agent', '', 'plove plove_handoff_to_agent', 'handoff', 'Handoff To Agent', 'Handoff'],
  ['GMAIL_SEND_EMAIL', '', 'gmail SEND_EMAIL', 'gmail', 'Send Email', 'Gmail'],
  ['slackbot_post', '', 'slack post', 'slack', 'Post', 'Slack'],
  ['mcp', '{"toolName": "notion__search"}', 'notion search', 'notion', 'Search', 'Notion'],
  ['mcp', 'x {"TOOLNAME" : "Linear__Create"', 'linear Create', 'linear', 'Create', 'Linear'],
  ['mcp__constructor__run', '', 'constructor run', 'constructor', 'Run', 'Constructor'],
  ['Read', 'src/a.ts', '', 'search', 'Read', 'Search'],
  ['WebFetch', '', '', 'search', 'Web Fetch', 'Search'],
  ['shellToolCall', '$ ls\n\na', '', 'executor', 'Shell', 'Executor'],
  ['Write', 'C:\\docs\\guide.md', '', 'edit', 'Edited guide.md', 'Edit'],
  ['TodoWrite', '', '', 'memory', 'Todo Write', 'Memory'],
  ['create_memory', '', '', 'memory', 'Create Memory', 'Memory'],
  ['transfer_files', '', '', 'handoff', 'Transfer Files', 'Handoff'],
  ['Task', '', '', 'plove', 'Task', 'Nuvra'],
  ['gmail_', '', '', 'plove', 'Gmail', 'Nuvra'],
  ['__x', '', '', 'plove', 'X', 'Nuvra'],
])('%s with %j reaches "%s"', (name, content, reached, ...row) => {
  const ref = resolveToolIntegration(call(name, content));
  const entry = chatMessageToToolCallEntry(call(name, content));
  expect(ref ? `${ref.provider} ${ref.tool}` : '').toBe(reached);
  expect([entry.tool_category, entry.message, captionOf(entry)]).toEqual(row);
});

// Columns: tool name, content, expected subject, further message fields. A shell wrapper is taken
// off only when it holds the whole command, so `bash -c 'ls' | head` stays as it is. The long path
// has seven parts, counting the empty one before the first slash, and keeps its last three. In the
// last row the slash in `a/b` belongs to a text argument and must not pass for a path.
test.each<[string, string, string | undefined, Partial<ChatMessage>?]>([
  ['Bash', '$ npm test\n\nfine', 'npm test'],
  ['Bash', '$ cd web\nnpm test\n\nfine', 'cd web'],
  ['Bash', 'npm run build', 'npm run build', { status: 'streaming' }],
  ['Bash', "$ /bin/bash -lc 'ls -a'\n\na", 'ls -a'],
  ['Bash', '$ /bin/bash -lc "echo \\"\\$HOME\\" \'a\\\\n\'"\n\na', `echo "$HOME" 'a\\n'`],
  ['Bash', `$ /bin/zsh -lc 'echo "it'"'"'s"'\n\na`, `echo "it's"`],
  ['Bash', "$ /bin/bash -lc 'cd web\nnpm test'\n\nfine", 'cd web'],
  ['Bash', "$ bash -c 'ls' | head\n\na", "bash -c 'ls' | head"],
  ['Read', '{"input":"/home/ann/shop/src/fees/retry.ts","output":"1"}', '…/src/fees/retry.ts'],
  ['Grep', '{"pattern":"retry","output":"a.ts"}', 'retry'],
  ['Edit', '', 'docs/guide.md', { diffPatch: PATCH }],
  ['Edit', '', undefined, { diffPatch: PATCH.replaceAll('docs/', '') }],
  [
    'mcp__plove_room__plove_create_doc',
    '{"input":"{\\"title\\":\\"Notes\\",\\"content\\":\\"a/b\\"}","output":"Done"}',
    undefined,
  ],
])('%s with %j says what it was about', (name, content, subject, more) => {
  expect(chatMessageToToolCallEntry(call(name, content, more)).subject).toBe(subject);
});

// The name `linear__x` would resolve to Linear, so a result without Linear proves that the
// reported integration was used.
test('what the run reported counts before the name, and our hub is refined by the tool', () => {
  const reported = (provider: string, tool: string) =>
    resolveToolIntegration(call('linear__x', '', { integration: { server: 's', provider, tool } }));
  // The hub as provider says little, so a known provider at the start of the tool name takes its
  // place; `spawn_issue` has no such start and stays with the hub.
  expect(reported('plove', 'slack_send_message')).toEqual({ provider: 'slack', tool: 'send_message' });
  expect(reported('plove', 'spawn_issue')).toEqual({ provider: 'plove', tool: 'spawn_issue' });
  // Case, outer spaces and the hub's prefix go, and an alias is mapped to its provider. The hub's
  // id alone and an unknown id come back unchanged.
  expect([' Slackbot', 'plove_hub__gmail', 'plove_hub', 'acme'].map(normalizeIntegrationId)).toEqual([
    'slack',
    'gmail',
    'plove_hub',
    'acme',
  ]);
});

// An error outranks a revert: with both set, only the error is named.
test.each<[Partial<ChatMessage>, string]>([
  [{ status: 'streaming' }, 'Edited guide.md…'],
  [{ reverted: true }, 'Edited guide.md (reverted)'],
  [{ status: 'error', reverted: true }, 'Edited guide.md (error)'],
])('%j is titled %s', (state, title) => {
  expect(chatMessageToToolCallEntry(call('Edit', 'ok', { diffPatch: PATCH, ...state })).message).toBe(title);
});

// Columns: content, inputs, output. A null field doesn't count as the input, so `{"input":null,…}`
// keeps it among the inputs as it came. `[1]` is wrapped as a result and therefore printed as
// output. Of the terminal codes, even one cut off at the end goes, while a literal `[1m` without
// its escape character is ordinary text and stays.
test.each<[string, object | undefined, string | undefined]>([
  ['$ ls -la\n\na\n\nb', { command: 'ls -la' }, 'a\n\nb'],
  ['$ ls', undefined, '$ ls'],
  // A command of several lines stands with its output, where all of it can be read.
  ['$ cd a\nls\n\nb', undefined, '$ cd a\nls\n\nb'],
  ['[1]', undefined, '[\n  1\n]'],
  ['{"command":"ls","exit":2,"stdout":"no"}', { command: 'ls', exit: 2 }, 'no'],
  ['{"input":{"a":1},"other":2}', { a: 1 }, undefined],
  ['{"input":null,"output":{"a":1}}', { input: null }, '{\n  "a": 1\n}'],
  ['{"path":"a"}', { path: 'a' }, undefined],
  ['{"output":"ok"}', undefined, 'ok'],
  [
    '$ npm test\n\n\u001b[1;31mred\u001b[0m \u001b]8;;https://a.example\u0007link\u001b]8;;\u0007 [1m \u001b[3',
    { command: 'npm test' },
    'red link [1m ',
  ],
  ['{"output":"\\u001b[32mok\\u001b[39m"}', undefined, 'ok'],
  ['{"half": "a JSO', undefined, '{"half": "a JSO'],
  ['', undefined, undefined],
])('the content %j', (content, inputs, output) => {
  expect(toolCallIo({ content })).toEqual({ inputs, output });
});

test('a diff is the output of its call, and a report that quotes a hunk is no diff', () => {
  // The content `ok` gives way to the patch, and the path is read from the patch's header.
  expect(toolCallIo({ content: 'ok', diffPatch: PATCH })).toEqual({ inputs: { path: 'docs/guide.md' }, output: PATCH });
  const diffs = [PATCH, '@@ -1 +1 @@\n-a\r\n\\ No newline at end of file\n'];
  // Each text fails another part of the check: the first doesn't begin like a diff, the second has
  // no hunk or git header, and the third ends with a line that no diff contains.
  const others = ['FAIL a.test.ts\n@@ -1 +1 @@\n-a', '--- FAIL: TestA', `${PATCH}\nfatal: no upstream`];
  expect([...diffs, ...others].filter(isEditDiff)).toEqual(diffs);
});

test('JSON that is nested without end costs nothing but its own view', () => {
  // `JSON.parse` gets through 49,000 nested arrays, but writing them out again throws, and a fixed
  // sentence stands in for the output.
  expect(toolCallIo({ content: '['.repeat(49_000) + ']'.repeat(49_000) }).output).toMatch(/nested too deeply/);
});
