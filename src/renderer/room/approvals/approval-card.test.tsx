// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ToolApprovalRequest } from '../../../common/chat';
import { ApprovalCard, isShellTool, previewLine } from './approval-card';

afterEach(cleanup);

const request = (more: Partial<ToolApprovalRequest> = {}): ToolApprovalRequest => ({
  id: 'r',
  agentId: 'a',
  toolName: 'Bash',
  detail: 'npm run migrate',
  path: '',
  status: 'pending',
  ...more,
});

function show(more: Partial<ToolApprovalRequest> = {}, state: { canDecide?: boolean; deciding?: boolean } = {}) {
  const onDecide = vi.fn();
  const card = (more: Partial<ToolApprovalRequest>, { canDecide = true, deciding = false }) => (
    <ApprovalCard request={request(more)} canDecide={canDecide} deciding={deciding} onDecide={onDecide} />
  );
  const { container, rerender } = render(card(more, state));
  return {
    onDecide,
    text: () => container.textContent,
    buttons: () => screen.queryAllByRole('button').map(({ textContent }) => textContent),
    change: (next: Partial<ToolApprovalRequest>, nextState = state) => rerender(card(next, nextState)),
  };
}

test('each answer is told apart, and asked for only while the call waits', async () => {
  const user = userEvent.setup();
  const card = show();
  for (const name of ['Allow once', 'Always allow this session', 'Deny']) {
    await user.click(screen.getByRole('button', { name }));
  }
  expect(card.onDecide.mock.calls).toEqual([[true, false], [true, true], [false]]);

  const details = screen.getByRole('button', { name: 'View details' });
  expect(details.getAttribute('aria-expanded')).toBe('true');
  card.change({}, { deciding: true });
  expect(card.text()).toContain('Approving');
  expect(card.buttons()).toEqual(['View details']);
  expect(details.getAttribute('aria-expanded')).toBe('false');

  card.change({}, { deciding: false });
  expect(card.buttons()).toHaveLength(4);
  card.change({ status: 'approved', decidedByName: 'Owner' });
  expect(card.text()).toContain('Completed');
  expect(card.text()).toContain('approved by Owner');
  expect(card.buttons()).toEqual(['View details']);
  card.change({ status: 'approved' });
  expect(card.text()).toContain('needed no approval any more');
  card.change({ status: 'approved', decidedByName: 'Owner', reason: 'Its tool refused it.' });
  expect(card.text()).toMatch(/Failed.*Its tool refused it\./);
});

test('what is allowed for good is asked with one yes', async () => {
  const card = show({ toolName: 'this project’s own programs', forGood: true });
  expect(card.buttons()).toEqual(['View details', 'Allow', 'Deny']);
  await userEvent.click(screen.getByRole('button', { name: 'Allow' }));
  expect(card.onDecide.mock.calls).toEqual([[true, false]]);
});

test.for<[string, Partial<ToolApprovalRequest>, string]>([
  ['its command', {}, 'npm run migrate'],
  [
    'the end of a long path',
    { toolName: 'Edit', detail: '', path: '/home/o/work/app/src/retry.ts' },
    '…/app/src/retry.ts',
  ],
  ['a title among its arguments', { toolName: 'save_memory', detail: '{"kind":"note","title":"Sundays"}' }, 'Sundays'],
  ['arguments that were cut off', { toolName: 'save_memory', detail: '{"title":"Sun' }, '{"title":"Sun'],
])('a decided call says what it was about: %s', ([, call, subject]) => {
  show({ status: 'approved', ...call });
  expect(document.querySelector('code')?.textContent).toBe(subject);
});

test('a press of a button that then goes leaves the focus in use', async () => {
  const user = userEvent.setup();
  const field = document.body.appendChild(document.createElement('input'));
  const card = show();
  field.focus();
  await user.click(screen.getByRole('button', { name: 'Allow once' }));
  expect(document.activeElement).toBe(field);
  field.remove();

  screen.getByRole('button', { name: 'Deny' }).focus();
  await user.keyboard('{Enter}');
  card.change({ status: 'denied' });
  expect(document.activeElement).toBe(screen.getByRole('region', { name: 'Bash' }));
});

test.each<[string, Partial<ToolApprovalRequest>, string, string?]>([
  ['a command', {}, 'Allow Bash to run?', 'Command'],
  ['a file', { toolName: 'Write', detail: '', path: 'a.ts' }, 'The agent wants to use Write on a.ts.', 'Path'],
  ['a call without details', { toolName: 'Write', detail: '' }, 'The agent wants to run Write.'],
  ['one that nobody answered', { status: 'expired' }, 'Expired', 'Command'],
  ['one that nothing could carry out', { status: 'expired', reason: 'It is gone.' }, 'It is gone.', 'Command'],
])('who may not decide about %s still reads what it is', (_what, more, said, row) => {
  const card = show(more, { canDecide: false });
  expect(card.text()).toContain(said);
  expect(card.text()?.includes('Waiting for another editor to approve or deny.')).toBe(more.status !== 'expired');
  expect(card.buttons()).toEqual(row ? ['View details'] : []);
  if (row) expect(screen.getByText(row)).toBeTruthy();
});

test('a command that begins like a patch is shown as it stands', () => {
  const detail = '--- a/x\n+++ b/x\nrm -rf build';
  show({ detail });
  expect(document.querySelector('code.language-bash')?.textContent).toBe(detail);
});

test('tells shell tools, and cuts a long command to one line', () => {
  expect(['BashToolCall', 'run_terminal_cmd', 'SHELL', 'ShellTool', 'Write'].map(isShellTool)).toEqual([
    true,
    true,
    true,
    false,
    false,
  ]);
  expect(previewLine(` a\n\n ${'b'.repeat(137)} `)).toBe(`a ${'b'.repeat(137)}`);
  expect(previewLine('b'.repeat(200))).toBe(`${'b'.repeat(139)}…`);
});

test('a command that goes on below its box says so', () => {
  const more = 'There is more below.';
  expect(show().text()).not.toContain(more);
  const height = vi.spyOn(Element.prototype, 'scrollHeight', 'get').mockReturnValue(5000);
  expect(show({ detail: `ls${'\n'.repeat(300)}touch owned` }).text()).toContain(more);
  height.mockRestore();
});
