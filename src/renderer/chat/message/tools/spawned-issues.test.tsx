// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { ChatMessage } from '../../../../common/chat';
import { installDesktop } from '../../../testing/desktop';

// Static imports would be evaluated before this call, so the modules that follow are loaded with
// `await import`.
installDesktop();
const { TabNavContext } = await import('../../../api/tab-nav');
const { spawnedIssuesFromMessage } = await import('./spawned-issues');
const { ToolCallGroup } = await import('./tool-call-group');

afterEach(cleanup);

/**
 * A string goes in as it is, which lets a case supply prose or broken JSON; anything else is
 * serialized. `fields` comes last and so overrides the defaults.
 */
const call = (result: unknown, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: 'm1',
  roomId: 'room',
  ts: 1,
  role: 'tool',
  status: 'done',
  toolName: 'mcp__plove_room__plove_spawn_issue',
  content: typeof result === 'string' ? result : JSON.stringify(result),
  ...fields,
});
const ISSUE = { issueId: 'i1', title: 'Retry payouts' };

// Undefined means that no batch was found, and 0 a batch without issues. In the case with only
// errors the created entry has no id and is dropped, but its one error keeps the batch. In the
// last case the parsed object is at depth 1 and the issue at depth 6, one past the limit.
test.each([
  ['prose around the result', call(`Filed ${JSON.stringify(ISSUE)}.`), 1],
  ["a tool's wrapping", call({ content: [{ type: 'text', text: JSON.stringify(ISSUE) }] }), 1],
  ['a name only in the content', call({ tool: 'plove_spawn_issue', result: ISSUE }, { toolName: 'mcp' }), 1],
  ['an import with only errors', call({ created: [{ title: 'No id' }], errors: ['No such ticket'] }), 0],
  ['an import with nothing at all', call({ created: [], skipped: [], errors: [] }), undefined],
  ['a call that still runs', call(ISSUE, { status: 'streaming' }), undefined],
  ['another tool', call(ISSUE, { toolName: 'Read' }), undefined],
  ['broken JSON', call('{"issueId": }'), undefined],
  ['a result too deep', call({ result: { result: { result: { result: { result: ISSUE } } } } }), undefined],
])('counts the issues of %s', (_, message, count) => {
  expect(spawnedIssuesFromMessage(message)?.issues.length).toBe(count);
});

test('a closed group shows the card, and an id cannot lead its link elsewhere', () => {
  // The first entry lacks a title and names an unknown backend, so it tests both fallbacks.
  const message = call({
    created: [
      { id: '../settings?tab=keys', backend: 'other' },
      { id: 'i2', title: 'Two', status: 'queued' },
    ],
    skipped: [1, 2, 3],
    errors: ['One', { error: 'Two' }],
  });
  // The links are only read, never clicked, so an empty context value is enough.
  render(
    <TabNavContext value={{} as never}>
      <ToolCallGroup entries={[{ type: 'tool', message }]} />
    </TabNavContext>,
  );
  screen.getByText('Created 2 issues');
  const untitled = screen.getByRole('link', { name: /Untitled issue.*Cursor/ });
  // Slash and question mark are encoded, which keeps the id within a single path segment.
  expect(untitled.getAttribute('href')).toBe('/issues/..%2Fsettings%3Ftab%3Dkeys');
  screen.getByRole('link', { name: /Two.*Queued/ });
  expect(screen.getByText('2 failed').title).toBe('One\n{"error":"Two"}');
  screen.getByText(/3 already imported/);
});
