// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { InviteEmailResult } from '../../../common/workspaces';
import { InviteEmailForm } from './invite-email-form';

vi.mock('../../api/platform', () => ({
  desktop: { auth: { onChange: vi.fn() }, keepUnsent: vi.fn() },
  platformConfig: {},
}));

afterEach(cleanup);

function type(text: string) {
  const field = screen.getByLabelText<HTMLInputElement>('Email addresses to invite');
  fireEvent.change(field, { target: { value: text } });
  fireEvent.keyDown(field, { key: 'Enter' });
  return field;
}

test('each address is sent once, and only those that failed stay for another try', async () => {
  const failed = [{ email: 'nonsense', error: 'That isn’t an e-mail address' }];
  const onSend = vi.fn(async () => ({ sent: ['a@example.com'], failed }));
  const onSent = vi.fn();
  render(<InviteEmailForm place="r" onSend={onSend} onSent={onSent} />);
  type(' ,; ');
  const field = type('A@example.com; nonsense,a@example.com');
  fireEvent.keyDown(field, { key: 'Enter' });
  await screen.findByText('Invite sent to a@example.com.');
  expect(onSend.mock.calls).toEqual([[['a@example.com', 'nonsense']]]);
  expect(screen.getByRole('alert').textContent).toBe('nonsense: That isn’t an e-mail address');
  expect([field.value, onSent.mock.calls.length]).toEqual(['nonsense', 1]);
});

test('an address that is typed while others are sent stays', async () => {
  let answer!: (result: InviteEmailResult) => void;
  render(<InviteEmailForm place="r" onSend={() => new Promise((resolve) => (answer = resolve))} />);
  const field = type('a@example.com, nonsense');
  fireEvent.change(field, { target: { value: 'a@example.com, nonsense, b@example.com' } });
  act(() => answer({ sent: ['a@example.com'], failed: [{ email: 'nonsense', error: 'No address' }] }));
  await screen.findByText('Invite sent to a@example.com.');
  expect(field.value).toBe('nonsense, b@example.com');
});

test('an invite that may have arrived is listed, so that it can be taken back', async () => {
  const failed = [{ email: 'a@example.com', error: 'The mail server didn’t answer, so it may have arrived' }];
  const onSent = vi.fn();
  render(<InviteEmailForm place="r" onSend={async () => ({ sent: [], failed })} onSent={onSent} />);
  type('a@example.com');
  await screen.findByRole('alert');
  expect(onSent).toHaveBeenCalledOnce();
});

test('a send that fails as a whole keeps what was typed', async () => {
  const onSent = vi.fn();
  render(<InviteEmailForm place="r" onSend={() => Promise.reject(new Error('No mail today.'))} onSent={onSent} />);
  const field = type('a@example.com b@example.com');
  expect((await screen.findByRole('alert')).textContent).toBe('No mail today.');
  await screen.findByRole('button', { name: 'Send 2 invites' });
  expect(field.value).toBe('a@example.com b@example.com');
  expect(onSent).not.toHaveBeenCalled();
});
