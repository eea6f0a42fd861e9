// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { ActionDraft } from '../../../../common/chat';
import { installDesktop } from '../../../testing/desktop';
import { applyDraftEdits, draftFields } from './draft-fields';

installDesktop();
const { changeDraft } = await import('../../../state/drafts');
const { LeftBehind } = await import('../../../widgets/drafts/draft-note');
const { ActionDraftList } = await import('./action-draft-list');

afterEach(cleanup);

const draft = (fields: Partial<ActionDraft>): ActionDraft => ({
  id: 'd',
  kind: 'email',
  provider: 'gmail',
  title: 'Hello',
  args: {},
  status: 'draft',
  ...fields,
});
const recordedActions = () => ({ send: vi.fn(async () => draft({})), discard: vi.fn(async () => draft({})) });
const field = (label: string) => screen.getByLabelText<HTMLTextAreaElement>(label);
const type = (label: string, value: string) => fireEvent.change(field(label), { target: { value } });
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });

test.each<[unknown, string, unknown]>([
  [
    ['a@example.com'],
    ' a@example.com; b@example.com\nc@example.com,',
    ['a@example.com', 'b@example.com', 'c@example.com'],
  ],
  [false, 'TRUE ', true],
  [true, 'yes', false],
  [3, ' ', 0],
  [null, '7', '7'],
  [[{ a: 1 }], '[2]', [2]],
])('%j edited to %j is sent as %j', (value, text, sent) => {
  expect(applyDraftEdits({ value, kept: 1 }, new Map([['value', text]]))).toEqual({ value: sent, kept: 1 });
});

test.each<[string, ActionDraft['args'], string]>([
  [
    'email',
    { body: '', title: 't', subject: '', more: ['x'], cc: [], urgent: true },
    'Cc row, Subject row, title row, more row, urgent area, Body body',
  ],
  ['reddit', { flair: '', text: '', title: '', sr: '' }, 'r/ row, Title row, Post area, flair row'],
  ['linkedin', { commentary: '', author: '' }, 'Author row, Post area'],
  [
    'constructor',
    { count: 1, to: ['a'], note: 'x'.repeat(81), message: '' },
    'count area, to row, note area, message area',
  ],
])('a draft of the kind %s shows every argument', (kind, args, fields) => {
  expect(
    draftFields({ kind, args })
      .map(({ label, shape }) => `${label} ${shape}`)
      .join(', '),
  ).toBe(fields);
});

test('a wrong number or JSON is refused on its card, and the edits outlast a look at another chat', async () => {
  const actions = recordedActions();
  const list = <ActionDraftList drafts={[draft({ args: { tries: 1, headers: {} } })]} canSend actions={actions} />;
  render(list);
  type('tries', 'many');
  type('headers', '{"a":');
  await userEvent.click(button('Send'));
  expect(screen.getByRole('alert').textContent).toBe('tries must be a number');
  type('tries', '2');
  await userEvent.click(button('Send'));
  expect([screen.getByRole('alert').textContent, field('headers').value]).toEqual([
    'headers is not valid JSON',
    '{"a":',
  ]);
  cleanup();
  render(list);
  expect([field('tries').value, field('headers').value]).toEqual(['2', '{"a":']);
  type('headers', '{"a":1}');
  await userEvent.click(button('Send'));
  expect(actions.send.mock.calls).toEqual([['d', { tries: 2, headers: { a: 1 } }, undefined]]);
  expect(screen.queryByRole('alert')).toBeNull();
});

test('a closed card shows what was sent, and below it what somebody else was writing meanwhile', async () => {
  const shown = (fields: Partial<ActionDraft>) => (
    <ActionDraftList drafts={[draft({ id: 'closed', ...fields })]} canSend roomId="r" />
  );
  const { rerender } = render(shown({ args: { subject: 'The agent’s' } }));
  type('Subject', 'Mine');
  rerender(shown({ args: { subject: 'Theirs' }, status: 'sent', decidedByName: 'Editor' }));
  expect([field('Subject').value, field('Subject').readOnly]).toEqual(['Theirs', true]);
  screen.getByText('Sent by Editor');
  within(screen.getByRole('region', { name: 'What you wrote' })).getByText('Mine');
  await userEvent.click(button('Discard'));
  expect(screen.queryByText('Mine')).toBeNull();
});

test('whoever sends a draft that somebody else has just sent keeps their own words', async () => {
  const answers = [
    draft({ id: 'late', args: { subject: 'Theirs' }, status: 'sent', decidedByName: 'Editor' }),
    draft({ id: 'mine', args: { subject: 'Sent' }, status: 'sent', decidedByName: 'Me' }),
  ];
  const send = async (id: string) => answers.find((answer) => answer.id === id)!;
  const shown = (drafts: ActionDraft[]) => (
    <ActionDraftList drafts={drafts} canSend place="p" actions={{ ...recordedActions(), send }} />
  );
  const { rerender } = render(shown([]));
  for (const { id } of answers) {
    rerender(shown([draft({ id, args: { subject: '' } })]));
    type('Subject', id === 'mine' ? 'Sent' : 'Unsent');
    await userEvent.click(button('Send'));
  }
  rerender(shown(answers));
  const left = screen.getAllByRole('region', { name: 'What you wrote' });
  expect(left.map((region) => within(region).queryByText('Unsent') !== null)).toEqual([true]);
});

test('what was written in a draft is found where its session was, also when an earlier version had stored it', async () => {
  changeDraft(':action:left', { edits: {} }, { edits: { subject: 'Half a sentence' } });
  render(<ActionDraftList drafts={[draft({ id: 'left', args: { subject: '' } })]} canSend roomId="closed" />);
  await vi.waitFor(() => expect(field('Subject').value).toBe('Half a sentence'));
  type('Subject', 'Half a sentence more');
  cleanup();
  render(<LeftBehind place="room:closed:" />);
  screen.getByText('Half a sentence more');
});

test('"Send all" locks every card, goes on after a failure, and leaves out what has failed before', async () => {
  const actions = recordedActions();
  let fail = (_: Error) => {};
  actions.send.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  const drafts = [
    draft({ id: '1' }),
    draft({ id: '2', status: 'sent' }),
    draft({ id: '3', kind: 'x', args: { text: 'x'.repeat(281) } }),
    draft({ id: '4', status: 'failed', attempts: 1, error: 'Post: No answer. Look there before you try again.' }),
  ];
  const { rerender } = render(<ActionDraftList drafts={drafts} canSend actions={actions} />);
  screen.getByText('281/280');
  await userEvent.click(button('Send all (2)'));
  expect([button('Post').disabled, field('Post').readOnly, actions.send.mock.calls.length]).toEqual([true, true, 1]);
  fail(new Error(''));
  await vi.waitFor(() => expect(button('Post').disabled).toBe(false));
  expect(actions.send).toHaveBeenLastCalledWith('3', drafts[2]!.args, undefined);
  screen.getByText('Failed to send');
  await userEvent.click(button('Retry'));
  expect(actions.send.mock.calls.slice(2)).toEqual([['4', {}, 1]]);

  // The line was lost, and the request had arrived.
  drafts[0] = draft({ id: '1', status: 'sent', attempts: 1 });
  rerender(<ActionDraftList drafts={[...drafts]} canSend actions={actions} />);
  expect(screen.queryByText('Failed to send')).toBeNull();
});

test('what can never be sent is still there to be read, copied and discarded', async () => {
  const actions = recordedActions();
  const gone = draft({ id: '8', args: { to: 'a' }, status: 'failed', error: 'It is gone.', isVoid: true });
  render(<ActionDraftList drafts={[gone, draft({ id: '9', kind: 'x' })]} canSend actions={actions} />);
  screen.getByText('It is gone.');
  expect([screen.queryByText('Retry'), field('To').readOnly, field('To').value]).toEqual([null, true, 'a']);
  expect(screen.queryByText(/^Send all/)).toBeNull();
  await userEvent.click(screen.getAllByText('Discard')[0]!);
  expect(actions.discard.mock.calls).toEqual([['8']]);
});

test('what goes out through somebody’s own account is theirs to send, and others may only discard it', async () => {
  const actions = recordedActions();
  const drafts = [
    draft({ id: '5', args: { to: 'a' }, accountOf: { userId: 'u-ana', name: 'Ana' } }),
    draft({ id: '6', kind: 'x' }),
    draft({ id: '7', kind: 'x' }),
  ];
  render(<ActionDraftList drafts={drafts} canSend actions={actions} />);
  screen.getByText('Only Ana can change and send this');
  expect([button('Send').disabled, field('To').readOnly]).toEqual([true, true]);
  await userEvent.click(button('Send all (2)'));
  await userEvent.click(screen.getAllByText('Discard')[0]!);
  expect([actions.send.mock.calls.length, actions.discard.mock.calls]).toEqual([2, [['5']]]);
});

test('who may not send can only read', () => {
  render(<ActionDraftList drafts={[draft({ args: { to: 'a' } })]} canSend={false} roomId="r" />);
  expect([button('Send').disabled, button('Discard').disabled, field('To').readOnly]).toEqual([true, true, true]);
});
