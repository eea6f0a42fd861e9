// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { DirectMessage } from '../../../common/room-events';
import { installDesktop } from '../../testing/desktop';
import { stubResizeObserver } from '../../testing/resize-observer';

const onAuthChange = new Set<() => void>();
installDesktop({
  auth: {
    onChange(listener: () => void) {
      onAuthChange.add(listener);
      return () => onAuthChange.delete(listener);
    },
  },
});
vi.mock('../context/room-context', () => ({ useRoomContext: () => ({ userId: 'me', userName: 'Me' }) }));
vi.mock('../spaces/space-context', () => ({ useSpace: () => ({ avatarFor: () => ({ name: 'Me' }) }) }));
let messages: DirectMessage[] = [];
let error = '';
const send = vi.fn<(text: string) => Promise<DirectMessage | false | null>>();
const peer = { userId: 'ann', name: 'Ann', email: 'ann@example.com' };
vi.mock('../spaces/team-nav', () => ({
  useTeamNav: () => ({ dmOrgId: 'team', dm: { openConversation: peer, openPeerId: 'ann', messages, error, send } }),
}));
const { changeDraft, clearDraft, draftKey, getDraft } = await import('../context/drafts');
const { RoomDmView } = await import('./dm-pane');

afterEach(cleanup);

const said = (content: string, createdAt: number, senderId = 'me') =>
  ({ id: `${senderId} ${createdAt}`, orgId: 'team', senderId, content, createdAt }) as DirectMessage;

test('a direct message that was on its way when the window closed goes from the composer once it stands above', async () => {
  stubResizeObserver();
  const note = { id: 'n', sentence: 'Look whether it has arrived.', agentIds: [], passes: false, after: 5 };
  changeDraft(draftKey('me', 'team', 'dm:ann'), () => ({ text: 'Hello', notes: [note] }));
  messages = [said('Hello', 5), said('Hello', 6, 'ann')];
  const { rerender } = render(<RoomDmView />);
  const text = () => screen.getByLabelText<HTMLTextAreaElement>('Message Ann').value;
  screen.getByText('Look whether it has arrived.');
  expect(text()).toBe('Hello');
  messages = [...messages, said('Hello', 7)];
  rerender(<RoomDmView key="later" />);
  await waitFor(() => expect(text()).toBe(''));
  expect(screen.queryByText('Look whether it has arrived.')).toBeNull();
});

test('code in a direct message reads as it was typed, and words between signs get their format', () => {
  stubResizeObserver();
  const code = [
    'see src/__init__.py',
    'f(a, **rest, b**2) # a*b*c',
    'x = a[1](2) &amp; C:\\_new\\*',
    '# install',
    '---',
    '<ul>',
    '<!-- none yet -->',
    '</ul>',
  ];
  messages = [said(`${code.join('\n')}\n\n**two words**, \`__x__\`, *one* and <https://example.com/a>`, 5)];
  render(<RoomDmView />);
  const [typed, formatted] = screen.getByText('two words').closest('[data-markdown]')!.querySelectorAll('p');
  expect(typed!.textContent!.split('\n')).toEqual(code);
  expect([...formatted!.children].map((part) => `${part.tagName} ${part.textContent}`)).toEqual([
    'STRONG two words',
    'CODE __x__',
    'EM one',
    'A https://example.com/a',
  ]);
  expect(formatted!.querySelector('a')!.href).toBe('https://example.com/a');
});

test('what waits behind a direct message on its way is its writer’s again when somebody else signs in', async () => {
  stubResizeObserver();
  messages = [];
  let arrive = (_sent: DirectMessage) => {};
  send.mockImplementation(() => new Promise((resolve) => (arrive = resolve)));
  render(<RoomDmView />);
  const field = screen.getByLabelText('Message Ann');
  for (const value of ['First', 'Second']) {
    fireEvent.change(field, { target: { value } });
    fireEvent.keyDown(field, { key: 'Enter' });
  }
  act(() => {
    for (const changed of [...onAuthChange]) changed();
  });
  await act(async () => arrive(said('First', 5)));
  expect(send.mock.calls).toEqual([['First']]);
  expect(getDraft(draftKey('me', 'team', 'dm:ann')).text).toBe('First\n\nSecond');
});

test('of messages that wait behind one whose answer was lost, only that one goes once it has arrived', async () => {
  stubResizeObserver();
  messages = [];
  clearDraft(draftKey('me', 'team', 'dm:ann'));
  let answer = (_sent: DirectMessage | null) => {};
  send.mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  const { rerender } = render(<RoomDmView />);
  const field = screen.getByLabelText<HTMLTextAreaElement>('Message Ann');
  for (const value of ['Yes', 'Yes', 'Or no']) {
    fireEvent.change(field, { target: { value } });
    fireEvent.keyDown(field, { key: 'Enter' });
  }
  error = 'The server doesn’t answer.';
  await act(async () => answer(null));
  expect(field.value).toBe('Yes\n\nYes\n\nOr no');
  screen.getByText(/^The connection was lost/);
  messages = [said('Yes', 5)];
  rerender(<RoomDmView key="later" />);
  const text = () => screen.getByLabelText<HTMLTextAreaElement>('Message Ann').value;
  await waitFor(() => expect(text()).toBe('Yes\n\nOr no'));
  screen.getByText(/wasn’t sent/);
});

test('the same words as a message before them have only arrived when they stand there twice', async () => {
  stubResizeObserver();
  messages = [];
  error = '';
  clearDraft(draftKey('me', 'team', 'dm:ann'));
  let answer = (_sent: DirectMessage | null) => {};
  send.mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  const { rerender } = render(<RoomDmView />);
  const field = () => screen.getByLabelText<HTMLTextAreaElement>('Message Ann');
  for (const value of ['ok', 'ok']) {
    fireEvent.change(field(), { target: { value } });
    fireEvent.keyDown(field(), { key: 'Enter' });
  }
  messages = [said('ok', 5)];
  await act(async () => answer(said('ok', 5)));
  await act(async () => answer(null));
  rerender(<RoomDmView key="later" />);
  expect(field().value).toBe('ok');
  messages = [...messages, said('ok', 6)];
  rerender(<RoomDmView key="latest" />);
  await waitFor(() => expect(field().value).toBe(''));
});

test('why a direct message was refused is forgotten with its text', async () => {
  stubResizeObserver();
  error = 'That is too long.';
  send.mockResolvedValue(false);
  render(<RoomDmView />);
  const field = screen.getByLabelText('Message Ann');
  const type = (value: string) => fireEvent.change(field, { target: { value } });
  type('Long');
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  screen.getByText(error);
  type('');
  type('Short');
  expect(screen.queryByText(error)).toBeNull();
  await act(async () => fireEvent.keyDown(field, { key: 'Enter' }));
  screen.getByText(error);
});
