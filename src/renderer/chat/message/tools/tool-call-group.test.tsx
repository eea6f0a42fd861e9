// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ChatMessage, ToolApprovalRequest } from '../../../../common/chat';
import { installDesktop } from '../../../testing/desktop';
import type { ToolsEntry } from '../../timeline/timeline';
import { formatElapsed } from './elapsed-time';

// Has to run before the components load. Static imports are evaluated ahead of a module's own
// statements, hence the dynamic imports below.
installDesktop();
const { PendingApprovalsContext } = await import('./awaited-call');
const { ToolCallGroup } = await import('./tool-call-group');

// `screen` searches the whole document, so a tree left over from one test would add its buttons to
// the next.
afterEach(cleanup);

/**
 * Ids follow the position, `c0`, `c1` and so on, and each call belongs to agent `a` unless its
 * fields say otherwise.
 */
const calls = (...all: Partial<ChatMessage>[]): ToolsEntry[] =>
  all.map((fields, n) => ({
    type: 'tool',
    message: { id: `c${n}`, roomId: 'r', agentId: 'a', ts: 0, role: 'tool', status: 'done', content: '', ...fields },
  }));
/**
 * The patch removes one line and adds none, which the counts `−1` and `+0` are tested against.
 */
const edit = (file: string, more = {}) => ({
  toolName: 'Edit',
  diffPatch: `diff --git a/${file} b/${file}\n@@ -1 +0,0 @@\n-a`,
  ...more,
});
/**
 * A string has to match the button's whole name, so `Revert` doesn't hit other buttons. `index`
 * chooses among several of the same name.
 */
const press = (name: string | RegExp, index = 0) => userEvent.click(screen.getAllByRole('button', { name })[index]!);

test('a finished group starts closed, and an open call shows its command and output as text', async () => {
  const html = '<img src=x onerror=alert(1)>';
  // Long enough to reveal a cut in the output, with a last character that takes two UTF-16 units
  // and would break if split.
  const line = `${'x'.repeat(99_000)}😀`;
  const entries = calls(
    { toolName: 'Bash', content: `$ make\n\n${html}`, status: 'error' },
    { toolName: 'Read', content: line },
  );
  const { container } = render(<ToolCallGroup entries={entries} />);
  expect(container.textContent).toBe('Used 2 tools');
  await press('Used 2 tools');
  // `textContent` joins the parts without gaps: title, state, caption and subject of the first
  // call, then title and caption of the second, which has no subject.
  expect(container.textContent).toBe('Used 2 toolsBash (error)errorExecutormakeReadSearch');
  await press('Bash (error)');
  await press('Read');
  expect(container.textContent).toContain(`Inputmake\nOutput${html}`);
  expect(container.textContent).toContain(line);
  // The markup in the output appears as characters and creates no element.
  expect(container.querySelector('img')).toBeNull();
});

test('a group that starts at work is open and stays so', () => {
  const { rerender } = render(<ToolCallGroup entries={calls({ toolName: 'Bash', status: 'streaming' })} />);
  screen.getByText('Bash…');
  // `defaultExpanded` is now false, but it only sets the initial state, so the row is still there.
  rerender(<ToolCallGroup entries={calls({ toolName: 'Bash' })} />);
  screen.getByText('Bash');
  screen.getByRole('button', { name: 'Used 1 tool' });
});

test('a call that waits for approval doesn’t count its seconds, and others go on', () => {
  // Shared by the requests below, which therefore all come from agent `a`.
  const asked = { id: 'q', agentId: 'a', status: 'pending', detail: '', path: '' } as const;
  const requests: ToolApprovalRequest[] = [
    { ...asked, toolName: 'Bash', detail: 'make\nmake test' },
    { ...asked, toolName: 'Edit', detail: '@@ -1 +1 @@', path: '/private/tmp/project/src/a.ts' },
    { ...asked, toolName: 'linear__create_comment', detail: '{\n  "body": "Hi"\n}' },
  ];
  // In order: the asked command inside its shell, another command, the asked file under `/tmp`
  // instead of `/private/tmp`, another file, the asked tool called through the hub, and a command
  // of agent `b`, who asked for nothing.
  const streaming = [
    { toolName: 'Bash', content: "/bin/bash -lc 'make\nmake test'" },
    { toolName: 'Bash', content: 'make install' },
    { toolName: 'Edit', content: '/tmp/project/src/a.ts' },
    { toolName: 'Edit', content: '/tmp/project/src/b.ts' },
    { toolName: 'mcp__plove_hub__call_tool', content: '{"name":"linear__create_comment"}' },
    { toolName: 'Bash', content: 'make', agentId: 'b' },
  ].map((call) => ({ ...call, status: 'streaming' as const }));
  render(
    <PendingApprovalsContext value={requests}>
      <ToolCallGroup entries={calls(...streaming)} />
    </PendingApprovalsContext>,
  );
  // Every streaming call bears one of the two labels. They come in document order, so position n
  // belongs to call n, and true means that it is still running.
  const marks = screen.getAllByLabelText(/^(running|Waits for approval)$/);
  expect(marks.map((mark) => mark.getAttribute('aria-label') === 'running')).toEqual([
    false,
    true,
    false,
    true,
    false,
    true,
  ]);
});

test('kinds beyond ten are counted', () => {
  // `n % 11` makes eleven kinds out of twelve calls, as `p0` occurs twice. Ten icons are drawn, up
  // to `p9`, and `p10` is the `+1`.
  const entries = calls(...Array.from({ length: 12 }, (_, n) => ({ toolName: `p${n % 11}__tool` })));
  expect(render(<ToolCallGroup entries={entries} />).container.textContent).toMatch(/p9\+1Used 12 tools$/);
});

test('only a finished edit can be reverted, after a yes, by those who may', async () => {
  const onRevertMessage = vi.fn();
  const entries = calls(
    edit('a'),
    edit('b'),
    edit('c', { status: 'streaming' }),
    edit('d', { status: 'error' }),
    edit('e', { reverted: true }),
  );
  // The streaming edit makes the group start open, so the rows are there without a click.
  const { rerender } = render(<ToolCallGroup entries={entries} onRevertMessage={onRevertMessage} />);
  // Only `a` and `b` qualify; the others are still running, failed or already reverted.
  expect(screen.getAllByRole('button', { name: 'Revert' })).toHaveLength(2);
  await press('Revert');
  await press('No');
  // Answering No removes the focused button, so focus has to go back to Revert or a keyboard user
  // would lose the place.
  expect(document.activeElement?.textContent).toBe('Revert');
  await press('Revert');
  // The only one left is that of the second call, and the question moves there.
  await press('Revert');
  expect(onRevertMessage).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole('button', { name: 'Yes' }));
  // The handler gets the message's id and its agent's. `c1` shows that the question had really
  // moved from the first call to the second.
  expect(onRevertMessage.mock.calls).toEqual([['c1', 'a']]);

  await press('Edited a');
  // A count of zero isn't shown at all.
  expect([screen.queryByText('−1'), screen.queryByText('+0')]).toEqual([expect.anything(), null]);
  // Without a handler no revert is offered, even for finished edits.
  rerender(<ToolCallGroup entries={entries} />);
  expect(screen.queryByRole('button', { name: 'Revert' })).toBeNull();
});

test('a refusal stands below its call until somebody tries again; an edit without its old text offers no revert', async () => {
  // A string from the handler is the reason for a refusal. The cast widens the type to include
  // null, which the prop allows as well.
  const onRevertMessage = vi.fn(async () => 'b.txt was changed since.' as string | null);
  const entries = calls(edit('a', { canRevert: false }), edit('b', { canRevert: true }));
  render(<ToolCallGroup entries={entries} onRevertMessage={onRevertMessage} />);
  // Nothing is streaming here, so the group starts closed and has to be opened first.
  await press(/^Used/);
  expect(screen.getAllByRole('button', { name: 'Revert' })).toHaveLength(1);
  await press('Revert');
  await press('Yes');
  // The handler is asynchronous, so the alert is awaited with `findByRole`.
  expect((await screen.findByRole('alert')).textContent).toBe('b.txt was changed since.');
  await press('Revert');
  expect(screen.queryByRole('alert')).toBeNull();
});

test('elapsed time', () => {
  // Negative times and those below a second give nothing. 3,725,000 ms are 1 h 2 min 5 s, and the
  // seconds are dropped once there are hours.
  expect([-5000, 400, 59_000, 61_000, 3_725_000].map(formatElapsed)).toEqual(['', '', '59s', '1m 1s', '1h 2m']);
});
