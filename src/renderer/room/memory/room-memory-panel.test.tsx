// @vitest-environment jsdom
// biome-ignore lint/correctness/noNodejsModules: tests run in Node
import { EventEmitter } from 'node:events';
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import { memory, receipt, serveBrain, serveMemories, writes } from '../../testing/memory';
import { answers, requests } from '../../testing/played-server';

// Has to run before the dynamic imports below, which load the modules under test. The mock keeps
// the rest of the request module and swaps only `apiJson` for the played server.
installDesktop();
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));

const { TabNavContext } = await import('../../api/tab-nav');
const { alerts, press, settle } = await import('../../testing/screen-tab');
const { setOrgs } = await import('../../state/orgs-store');
const { RoomContext } = await import('../context/room-context');
const { RoomMemoryPanel } = await import('./room-memory-panel');
const { RoomReceiptsProvider, useRoomReceipts } = await import('./room-receipts');

/**
 * Stands in for the room's connection. `emit` calls the listeners synchronously, so `push` can
 * wrap it in `act`.
 */
const socket = new EventEmitter();
let ofRoom: string[];
/**
 * Stands for the room's transcripts: each draw copies the shared receipts into `ofRoom`, with the
 * stale ones marked, for the tests to compare with the drawer.
 */
function Transcript() {
  ofRoom = useRoomReceipts().map(({ id, stale }) => (stale ? `${id} stale` : id));
  return null;
}

/**
 * Draws the panel beside the receipts provider, so each loads and updates a list of its own from
 * the same socket. The store never notifies its subscribers, which fixes the view, role included,
 * for the whole test.
 */
async function open(myRole = 'owner') {
  const selectedAgent = { id: 'a', label: 'Bolt' };
  const view = { roomId: 'r', roomInfo: { orgId: 'o' }, myRole, isRoleKnown: true, selectedAgent, socket };
  render(
    <TabNavContext value={{} as never}>
      <RoomContext value={{ store: { subscribe: () => () => {}, getView: () => view }, commands: {} } as never}>
        <RoomReceiptsProvider>
          <Transcript />
        </RoomReceiptsProvider>
        <RoomMemoryPanel orgId="o" onClose={() => {}} />
      </RoomContext>
    </TabNavContext>,
  );
  await settle();
}

async function push(event: string, payload?: unknown) {
  act(() => void socket.emit(event, payload));
  await settle();
}

// `answers` and `requests` are shared by the tests, so both are emptied first. By default the
// person is a plain member of the workspace whatever their role in the room, and the workspace has
// auto-memory off while the room has it on.
beforeEach(() => {
  vi.useFakeTimers();
  answers.clear();
  requests.length = 0;
  setOrgs([{ id: 'o', role: 'member' } as never]);
  serveMemories(memory('m', { scope: 'room' }));
  serveBrain('GET /receipts', { receipts: [receipt('first')] });
  serveBrain('GET /rooms/r/auto-memory', { policy: 'auto', orgPolicy: 'off' });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('the drawer and the transcript agree on the last run and on whether it is stale', async () => {
  await open();
  await press('Agent', 'tab');
  const drawer = () => [screen.getByText(/Told in/).textContent, screen.queryByText(/changed afterwards/) !== null];

  // Traced for the whole room: "second" goes before "first", the other agent's goes before both,
  // the other room's is dropped, and the repeated "second" moves to the front instead of appearing
  // twice.
  await push('memory-receipt', receipt('second'));
  await push('memory-receipt', receipt('of another agent', { agentId: 'b' }));
  await push('memory-receipt', receipt('of another room', { runRef: 'other' }));
  await push('memory-receipt', receipt('second'));
  await push('memory-context-stale', { agentId: 'a', receiptId: 'first' });
  expect(ofRoom).toEqual(['second', 'of another agent', 'first stale']);
  // The drawer shows agent "a"'s newest receipt, so it isn't stale although "first", further down,
  // now is.
  expect(drawer()).toEqual(['· Told in second', false]);

  await push('memory-context-stale', { agentId: 'a', receiptId: 'second' });
  expect([ofRoom[0], ...drawer()]).toEqual(['second stale', '· Told in second', true]);
  // The tab's count is 1 because the newest receipt is stale.
  screen.getByRole('tab', { name: /^Agent\s*1$/ });

  // A snapshot makes both lists load again, and the loaded list replaces what the socket had
  // added.
  serveBrain('GET /receipts', { receipts: [receipt('while offline')] });
  await push('room-snapshot');
  expect([ofRoom, drawer()]).toEqual([['while offline'], ['· Told in while offline', false]]);
});

test('a receipt that failed to load doesn’t read as no run', async () => {
  serveBrain('GET /receipts', new Error('No receipts.'));
  await open();
  await press('Agent', 'tab');
  expect([alerts(), screen.queryByText(/hasn't run/)]).toEqual([['No receipts.Try again'], null]);
});

// The role in the room is "owner", but the one in the workspace is "member", and the second
// decides between proposing and promoting.
test('a host who is no admin of the workspace proposes', async () => {
  await open();
  await press(/^Promote/);
  screen.getByRole('button', { name: 'Propose' });
});

test('auto-remember can’t be turned on against the workspace, only off', async () => {
  serveBrain('PUT /rooms/r/auto-memory', { policy: 'off' });
  await open();
  await press('On');
  expect(alerts()[0]).toContain('Ask an admin');
  await press('Off');
  // The single write proves that pressing "On" sent nothing. The empty alerts show that the
  // successful "Off" also cleared the refusal.
  expect([writes(), alerts()]).toEqual([[['PUT /rooms/r/auto-memory', { policy: 'off' }]], []]);
  screen.getByRole('button', { name: 'Off', pressed: true });
});

test('a viewer changes nothing of the room, and sees what others change', async () => {
  await open('viewer');
  expect(screen.queryByRole('button', { name: /^(Add|Edit|Pin|Archive)/ })).toBeNull();
  expect(screen.getByRole('button', { name: 'Off' }).matches(':disabled')).toBe(true);
  // The new answers are served after the panel has loaded, so they can appear only if the event
  // makes it fetch again.
  serveMemories(memory('m'), memory('p', { status: 'proposed' }));
  await push('memory-proposal');
  expect(screen.getAllByText(/ · 1$/).map(({ textContent }) => textContent)).toEqual([
    'Awaiting review · 1',
    'Active · 1',
  ]);
});

test('a guest is offered nothing of the workspace', async () => {
  // The list must hold some other workspace: an empty one doesn't make the person a guest.
  setOrgs([{ id: 'their own', role: 'owner' } as never]);
  await open('editor');
  expect(screen.getAllByRole('tab').map(({ textContent }) => textContent)).toEqual(['Room', 'Agent']);
  expect([screen.queryByText('Knowledge'), screen.queryByText('Promote')]).toEqual([null, null]);
  screen.getByRole('button', { name: 'Edit' });
});

test('what changed while the connection was down shows when it is back', async () => {
  await open();
  serveMemories(memory('p', { status: 'proposed' }));
  await push('room-snapshot');
  screen.getByText('Awaiting review · 1');
});
