// @vitest-environment jsdom
import { act, cleanup, render, renderHook, screen } from '@testing-library/react';
import type { PropsWithChildren } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AuthState } from '../../common/desktop';
import type { RoomInfo } from '../../common/rooms';
import { installDesktop } from '../testing/desktop';

let push: (auth: AuthState | null) => void = () => {};
const signOut = vi.fn(async () => push(null));
installDesktop({
  auth: {
    signOut,
    onChange: (callback: typeof push) => {
      push = callback;
    },
  },
});
const { AuthProvider, useAuth } = await import('./auth');
const { apiFetch, UNAUTHORIZED_EVENT } = await import('../api/request');
const { waitForAuthToken } = await import('../api/token');
const { createKeptState } = await import('../lib/kept-state');
const { getRoomSnapshot, rememberRoomSnapshot } = await import('./room-snapshots');

const owner: AuthState = { token: 'owner-1', user: { id: 'u1', email: 'owner@example.com', name: 'Owner' } };
const member: AuthState = { token: 'member-1', user: { id: 'u2', email: 'member@example.com', name: 'Member' } };
const room = { id: 'r1', name: 'Payout retries' } as RoomInfo;

/** The server's answer to each token's profile request, given by hand. */
const answers = new Map<string, (answer: Response) => Promise<void>>();
const json = (body: unknown, status = 200) => new Response(JSON.stringify(body), { status });

beforeEach(() => {
  answers.clear();
  signOut.mockClear();
  vi.stubGlobal('fetch', (_url: string, { headers }: { headers: Record<string, string> }) => {
    const token = headers.Authorization!.slice('Bearer '.length);
    return new Promise((resolve) => {
      answers.set(token, (answer) => act(async () => resolve(answer)));
    });
  });
});
afterEach(cleanup);

function Who() {
  const { user, avatarUrl, isSignedIn } = useAuth();
  return (
    <p>
      {isSignedIn ? user?.name : 'nobody'} {avatarUrl ?? 'no picture'} {getRoomSnapshot('r1')?.name ?? 'no room'}
    </p>
  );
}
const shown = () => screen.getByRole('paragraph').textContent;

test('follows the host: profile, another person, sign-out', async () => {
  render(
    <AuthProvider initial={owner}>
      <Who />
    </AuthProvider>,
  );
  rememberRoomSnapshot(room);
  const begun = createKeptState('');
  begun('draft').set('For the owner’s eyes');
  await answers.get('owner-1')!(json({ user: { name: '' }, avatarUrl: '/a.png' }));
  expect(shown()).toBe('Owner /a.png Payout retries');
  expect(await waitForAuthToken()).toBe('owner-1');

  // The same person's next token keeps the rooms, but not the profile that came with the former one.
  act(() => push({ ...owner, token: 'owner-2' }));
  expect(shown()).toBe('Owner no picture Payout retries');
  expect(await waitForAuthToken()).toBe('owner-2');

  act(() => push(member));
  expect(shown()).toBe('Member no picture no room');
  expect(begun('draft').get()).toBe('');
  await answers.get('member-1')!(json({ user: { name: 'A. Member' } }));
  expect(shown()).toBe('A. Member no picture no room');

  // A refusal of the token before is no reason to sign this person out; one of the current token is.
  await answers.get('owner-2')!(json({ error: 'Signed out' }, 401));
  expect(signOut).not.toHaveBeenCalled();
  act(() => push({ ...member, token: 'member-2' }));
  await answers.get('member-2')!(json({ error: 'Signed out' }, 401));
  expect(signOut).toHaveBeenCalledTimes(1);
  expect(shown()).toBe('nobody no picture no room');
});

test('a sign-in that the server has ended leads to the sign-in screen, other refusals do not', async () => {
  render(
    <AuthProvider initial={owner}>
      <Who />
    </AuthProvider>,
  );
  act(() => push(owner));
  await answers.get('owner-1')!(json({}));

  const refuseRequest = async () => {
    const refused = expect(apiFetch('/orgs', { headers: { Authorization: 'Bearer request' } })).rejects.toThrow();
    await answers.get('request')!(json({}, 401));
    await refused;
  };
  await refuseRequest();
  await answers.get('owner-1')!(json({}));
  expect(signOut).not.toHaveBeenCalled();

  await refuseRequest();
  await answers.get('owner-1')!(json({}, 401));
  expect(shown()).toBe('nobody no picture no room');
});

const SignedIn = ({ children }: PropsWithChildren) => <AuthProvider initial={owner}>{children}</AuthProvider>;

test('a profile that is confirmed unchanged gives no screen a reason to load again', async () => {
  const { result } = renderHook(useAuth, { wrapper: SignedIn });
  act(() => push(owner));
  await answers.get('owner-1')!(json({ user: owner.user }));
  const { user } = result.current;
  window.dispatchEvent(new Event(UNAUTHORIZED_EVENT));
  await answers.get('owner-1')!(json({ user: owner.user }));
  expect(result.current.user).toBe(user);
});

test('a name that was changed in another window is loaded here', async () => {
  const { result } = renderHook(useAuth, { wrapper: SignedIn });
  act(() => push(owner));
  await answers.get('owner-1')!(json({ user: owner.user }));
  const changed = result.current.refresh();
  await answers.get('owner-1')!(json({ user: owner.user }));
  await changed;
  const [key, newValue] = Object.entries(localStorage)[0]!;
  window.dispatchEvent(new StorageEvent('storage', { key, newValue }));
  await answers.get('owner-1')!(json({ user: { name: 'New name' } }));
  expect(result.current.user?.name).toBe('New name');
});
