// @vitest-environment jsdom
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChatMessage } from '../../../common/chat';
import { MAX_OFFLINE_MESSAGES, type OfflineChat } from '../../../common/desktop';
import type { DriveRequest } from '../../../common/rooms';
import { installDesktop } from '../../testing/desktop';
import { agent, message, snapshot, startRoomServer } from '../../testing/room-server';

/** Waits before another try are made for people, and pass twenty times as fast. The sockets' own limits stay. */
const { setTimeout: wait } = globalThis;
// A wait of 1000 ms passes in 50 ms, while one of 20 seconds or more keeps its length. The stub
// calls the timer taken above, since calling setTimeout by its name here would end in itself.
vi.stubGlobal('setTimeout', (call: () => void, ms = 0, ...args: []) => wait(call, ms < 20_000 ? ms / 20 : ms, ...args));
/**
 * Takes the real timer, so these milliseconds are not shortened.
 */
const pause = (ms: number) => new Promise((resolve) => wait(resolve, ms));

const server = await startRoomServer();
const offline = {
  touchRoom: vi.fn(async () => true),
  getChat: vi.fn(async (_room: string, _before?: { ts: number; id: string }): Promise<OfflineChat | null> => null),
  upsertMessages: vi.fn(async (_room: string, _messages: readonly ChatMessage[]) => true),
  commitTranscript: vi.fn(async () => true),
};
installDesktop({ launch: { serverUrl: server.url, webUrl: server.url }, offline });
/**
 * These modules are imported only now because live-room reads the offline bridge from the
 * platform's config and listens to its auth as soon as it loads. A static import would be hoisted
 * above installDesktop.
 */
const { flushOfflineReplica } = await import('../../api/offline-replica');
const { setTokenGetter } = await import('../../api/token');
const { peekStreamContent, subscribeStreamContent } = await import('../../chat/timeline/stream-store');
const { LiveRoom, liveRoom } = await import('./live-room');

/**
 * Goes into each room's id. liveRoom keeps its objects by id for as long as the module lives, so a
 * repeated id would hand a test the state of an earlier one.
 */
let number = 0;
let room: ReturnType<typeof liveRoom>;
let leave: () => void;
const onKicked = vi.fn();
const state = () => room.getState();
const ids = () => state().messages.map(({ id }) => id);
/**
 * The arguments of each such event the server got, in order and without the event's name.
 */
const received = (event: string) => server.received.filter(([name]) => name === event).map(([, ...args]) => args);

/**
 * Keeps the way out in `leave` for afterEach. A second call overwrites it, so a test that enters
 * twice has to call or keep the first one itself.
 */
function enter(name = 'Owner') {
  leave = room.enter(name, onKicked);
}

/** Cuts the line; it comes back by itself. */
async function loseConnection() {
  // Listens before the line is cut, so the loss can't be missed. LiveRoom set its own listener
  // earlier and listeners run in order, so the state already says connected: false when this
  // resolves. Needs a room that was entered, as there is no socket before.
  const lost = new Promise((resolve) => state().socket!.once('disconnect', resolve));
  server.drop();
  await lost;
}

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Forgets the calls but not what a mock was told to do, which is why getChat gets its empty
  // answer back on the next line.
  vi.clearAllMocks();
  offline.getChat.mockResolvedValue(null);
  server.received.length = 0;
  server.handshakes.length = 0;
  server.refuses = () => false;
  // The plain answer to a join. A test that needs another sets it before it enters or before it
  // cuts the line.
  server.joined = (socket) => void socket.emit('room-snapshot', snapshot());
  setTokenGetter(async () => 'key');
  room = liveRoom(`room-${++number}`);
});
afterEach(async () => {
  // Harmless after a test that has left already: the view is gone from the set, and the check for
  // remaining views just runs again. That check waits for a timer, so the socket goes a moment
  // later.
  leave();
  await vi.waitFor(() => expect(state().socket).toBeNull());
});
afterAll(server.close);

test('all views of a room share one connection and one state, until the last one leaves', async () => {
  enter();
  const leaveSecond = room.enter('Owner', () => {});
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  expect(server.handshakes).toEqual([{ name: 'Owner', token: 'key' }]);
  const { socket } = state();

  leave();
  // Leaving looks at the remaining views in a timer. The pause lets it run and find the second
  // view still there.
  await pause(20);
  expect(state()).toMatchObject({ connected: true, socket });
  // Another name joins again, over the same socket object.
  enter('Host');
  // Host entered before this, so the number of views goes 2, 1, 2, 1 and reaches 0 only with the
  // last leave. At 0 in between, the connection could have been closed and the socket replaced.
  leaveSecond();
  await vi.waitFor(() => expect(server.handshakes.at(-1)).toEqual({ name: 'Host', token: 'key' }));
  expect(state().socket).toBe(socket);
  leave();
  await vi.waitFor(() => expect(server.io.of('/').sockets.size).toBe(0));
  expect(state()).toMatchObject({ connected: false, isLive: false, messages: [] });
});

test('what the server says in a burst reaches the views together', async () => {
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  const seen: number[] = [];
  const unfollow = room.subscribe(() => seen.push(state().messages.length));
  for (let n = 0; n < 100; n++) server.io.emit('chat-message', message(`m${n}`, n + 1));
  await vi.waitFor(() => expect(seen.at(-1)).toBe(100));
  unfollow();
  // The state takes in each message at once, but the views are told by one timer per frame.
  // Telling them of each message would make 100 entries.
  expect(seen.length).toBeLessThan(50);
});

test('a reply goes on after the connection was lost in the middle of it', async () => {
  const reply = message('reply', 2, { agentId: 'a', content: 'One', status: 'streaming' });
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ messages: [message('ask', 1), reply], agents: [agent('a')] }));
    socket.emit('chat-delta', 'reply', ' two', 'streaming', { append: true });
  };
  enter();
  await vi.waitFor(() => expect(peekStreamContent('reply')?.content).toBe('One two'));
  // Streamed text gathers in the stream store; the list keeps the text of the snapshot while the
  // reply goes on.
  expect(state().messages[1]!.content).toBe('One');

  // Set before the line is cut, so that the automatic rejoin already gets the finished reply.
  server.joined = (socket) =>
    void socket.emit(
      'room-snapshot',
      snapshot({ messages: [message('ask', 1), { ...reply, content: 'One two three.', status: 'done' }] }),
    );
  const [ask] = state().messages;
  await loseConnection();
  expect(state().connected).toBe(false);
  // Sent without a connection, it waits in the outbox: it isn't in the list below, and it reaches
  // the server once after the rejoin.
  room.actions.sendPlove('Still there?', 'a');
  expect(ids()).toEqual(['ask', 'reply']);
  await vi.waitFor(() => expect(state().messages[1]!.content).toBe('One two three.'));
  expect(peekStreamContent('reply')).toMatchObject({ content: 'One two three.', status: 'done' });
  // A message the new snapshot doesn't change stays the same object, so a view that compares by
  // reference has nothing to do.
  expect(state().messages[0]).toBe(ask);
  await vi.waitFor(() => expect(received('plove-message')).toEqual([['a', 'Still there?', null]]));
});

test('text that streams in leaves the list alone until it ends', async () => {
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ messages: [message('m', 1, { content: '', status: 'streaming' })] }));
  };
  enter();
  await vi.waitFor(() => expect(ids()).toEqual(['m']));
  const changes = vi.fn();
  const stop = room.subscribe(changes);
  const bubble = vi.fn();
  subscribeStreamContent('m', bubble);
  for (let i = 0; i < 1000; i += 1) server.io.emit('chat-delta', 'm', 'x', 'streaming', { append: true });
  await vi.waitFor(() => expect(peekStreamContent('m')?.content).toHaveLength(1000));
  expect(changes).not.toHaveBeenCalled();
  // The thousand pieces are bundled for the bubble too, which hears of them in fewer than 100
  // calls.
  expect(bubble.mock.calls.length).toBeLessThan(100);

  // Another message takes the newest text along; the end of the stream is one change.
  server.io.emit('chat-message', message('next', 2));
  await vi.waitFor(() => expect(ids()).toEqual(['m', 'next']));
  expect(state().messages[0]!.content).toHaveLength(1000);
  // The message before has already called it; only the end of the stream is to count from here.
  changes.mockClear();
  server.io.emit('chat-delta', 'm', 'All of it.', 'done');
  await vi.waitFor(() => expect(state().messages[0]).toMatchObject({ content: 'All of it.', status: 'done' }));
  expect(changes).toHaveBeenCalledOnce();
  stop();
});

test('older messages come page by page, and a page lost with the connection is asked for again', async () => {
  const window = [message('m4', 4), message('m5', 5)];
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ messages: window, hasMoreHistory: true, hasMoreByAgent: { a: true } }));
  };
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  room.actions.loadOlderHistory();
  // Ignored, because the first request is still open: the server gets one request, which starts
  // from the oldest message held, m4.
  room.actions.loadOlderHistory();
  expect(state().loadingOlderHistory).toBe(true);
  await vi.waitFor(() => expect(received('load-chat-history')).toEqual([[{ beforeTs: 4, beforeId: 'm4' }]]));
  // The server hasn't answered the request, and on this connection it can't any more. Losing the
  // line has to clear the loading mark, or no later call would ask again.
  await loseConnection();
  expect(state()).toMatchObject({ connected: false, loadingOlderHistory: false });
  await vi.waitFor(() => expect(state().connected).toBe(true));

  server.joined = () => {};
  const pages = [
    { messages: [message('m2', 2), message('m3', 3)], hasMore: true },
    { messages: [message('m1', 1)], hasMore: false },
  ];
  // The rejoin made a new socket on the server's side, so the listener goes on the ones that exist
  // now.
  for (const socket of server.io.of('/').sockets.values()) {
    socket.on('load-chat-history', () => socket.emit('chat-history-page', pages.shift()!));
  }
  // Each try asks for one more page: m4 and m5 grow to m2 to m5, then to m1 to m5. Calls made
  // while a page is on its way do nothing.
  await vi.waitFor(() => {
    room.actions.loadOlderHistory();
    expect(ids()).toEqual(['m1', 'm2', 'm3', 'm4', 'm5']);
  });
  // Pages of the whole room leave the marks of single agents alone, so a still counts as having
  // more.
  expect(state()).toMatchObject({ hasMoreHistory: false, loadingOlderHistory: false, hasMoreByAgent: { a: true } });
});

test('the host gets no page that is older than all that its copy holds', async () => {
  const all = Array.from({ length: MAX_OFFLINE_MESSAGES + 3 }, (_, i) => message(`m${i}`, i));
  server.joined = (socket) => {
    // With a limit of N, the snapshot brings N - 1 messages, from m4 on. The page with m2 and m3
    // still finds room in the copy and brings it to N + 1; the next, m0 and m1, is older than all
    // of a copy that is full, so it isn't handed over.
    socket.emit('room-snapshot', snapshot({ messages: all.slice(4), hasMoreHistory: true }));
    socket.on('load-chat-history', ({ beforeTs }) => {
      socket.emit('chat-history-page', { messages: all.slice(beforeTs! - 2, beforeTs), hasMore: beforeTs! > 2 });
    });
  };
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  await vi.waitFor(() => {
    room.actions.loadOlderHistory();
    expect(state().hasMoreHistory).toBe(false);
  });
  // Writes to the copy may still be held back; without this the calls read below could lack the
  // last ones.
  await flushOfflineReplica();
  const copied = offline.upsertMessages.mock.calls.flatMap(([, messages]) => messages.map(({ id }) => id));
  expect([0, 1, 2, 3, 4].map((n) => copied.includes(`m${n}`))).toEqual([false, false, true, true, true]);
});

test('what an agent’s own pages brought leaves no gap in the room’s', async () => {
  const all = Array.from({ length: 9 }, (_, i) => message(`m${i}`, i, { agentId: i % 2 ? 'a' : 'b' }));
  server.joined = (socket) => {
    socket.emit(
      'room-snapshot',
      snapshot({ messages: all.slice(7), hasMoreHistory: true, hasMoreByAgent: { a: true, b: true } }),
    );
    socket.on('load-chat-history', ({ agentId, beforeTs }) => {
      // For agent a before m7 these are m1, m3 and m5. The last two go out, and hasMore is true
      // because three is more than two.
      const older = all.filter(({ ts, agentId: own }) => ts < beforeTs! && (!agentId || own === agentId));
      socket.emit('chat-history-page', { messages: older.slice(-2), agentId, hasMore: older.length > 2 });
    });
  };
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  room.actions.loadOlderHistory('a');
  await vi.waitFor(() => expect(ids()).toEqual(['m3', 'm5', 'm7', 'm8']));
  // The room's own pages go on from m7, where the snapshot began, and not from m3, the oldest in
  // the list. They bring m5 and m6, m3 and m4, m1 and m2, then m0: four pages. Starting from m3
  // would leave out m4 and m6.
  for (let left = 4; left > 0; left -= 1) {
    room.actions.loadOlderHistory();
    await vi.waitFor(() => expect(state().loadingOlderHistory).toBe(false));
  }
  expect(ids()).toEqual(all.map(({ id }) => id));
  expect(state().hasMoreHistory).toBe(false);
});

test('after a long absence older messages go rather than leave a hole', async () => {
  server.joined = (socket) =>
    void socket.emit(
      'room-snapshot',
      snapshot({ messages: [message('m1', 1), message('m2', 2)], hasMoreHistory: true }),
    );
  enter();
  await vi.waitFor(() => expect(ids()).toEqual(['m1', 'm2']));
  const rejoinWith = async (...messages: ReturnType<typeof message>[]) => {
    server.joined = (socket) => void socket.emit('room-snapshot', snapshot({ messages, hasMoreHistory: true }));
    await loseConnection();
    await vi.waitFor(() => expect(ids()).toContain(messages.at(-1)!.id));
  };
  // The new snapshot shares m2 with the list, so nothing can be missing between them and m1 stays.
  await rejoinWith(message('m2', 2), message('m3', 3));
  expect(ids()).toEqual(['m1', 'm2', 'm3']);
  // Nothing is shared with m1 to m3 and the server has more history, so unknown messages may lie
  // between m3 and m8. The list starts anew, and the next older page is asked for from m8.
  await rejoinWith(message('m8', 8), message('m9', 9));
  expect(ids()).toEqual(['m8', 'm9']);
  room.actions.loadOlderHistory();
  await vi.waitFor(() => expect(received('load-chat-history')).toEqual([[{ beforeTs: 8, beforeId: 'm8' }]]));
});

test('a refused handshake is tried again with a fresh token, until the person is kicked', async () => {
  let token = 'old';
  setTokenGetter(async () => token);
  server.refuses = (given) => {
    // The refusal itself changes what the token getter gives, so the second handshake passes only
    // if the token was asked for again.
    token = 'new';
    return given === 'old';
  };
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  expect(server.handshakes.map((handshake) => handshake.token)).toEqual(['old', 'new']);

  server.io.emit('kicked', 'Session stopped');
  server.io.disconnectSockets();
  await vi.waitFor(() => expect(onKicked).toHaveBeenCalledWith('Session stopped'));
  // These are real milliseconds: with waits cut to a twentieth, a retry due within 5 seconds would
  // have shown by now.
  await pause(250);
  expect(server.handshakes).toHaveLength(2);
});

test('shows the offline copy until the server answers, and reads on in it without a connection', async () => {
  server.refuses = () => true;
  const copy = (messages: OfflineChat['messages'], olderCached?: OfflineChat['olderCached']): OfflineChat => ({
    ...{ messages, agents: [agent('a')], hasMoreHistory: true, hasMoreByAgent: {}, syncedAt: 1, olderCached },
  });
  // A call with a cursor asks for the page before it. The first answer names m2 as the point where
  // older cached messages go on; the second names none, which ends the history that can be read
  // offline.
  offline.getChat.mockImplementation(async (_, before) =>
    before ? copy([message('m1', 1)]) : copy([message('m2', 2), message('m3', 3)], { ts: 2, id: 'm2' }),
  );
  enter();
  await vi.waitFor(() => expect(ids()).toEqual(['m2', 'm3']));
  expect(state()).toMatchObject({ isLive: false, hasMoreHistory: true, hasMoreByAgent: { a: true } });
  room.actions.loadOlderHistory();
  await vi.waitFor(() => expect(ids()).toEqual(['m1', 'm2', 'm3']));
  // The copy itself still says hasMoreHistory: true, but without a connection only what the copy
  // can bring counts.
  expect(state()).toMatchObject({ hasMoreHistory: false, hasMoreByAgent: { a: false }, loadingOlderHistory: false });

  server.refuses = () => false;
  server.joined = (socket) => void socket.emit('room-snapshot', snapshot({ messages: [message('m3', 3)] }));
  // m1 and m2 came from the copy alone and go once the server's snapshot, which holds just m3, is
  // there.
  await vi.waitFor(() => expect(ids()).toEqual(['m3']));

  // An answer that comes after the server's is dropped.
  leave();
  await vi.waitFor(() => expect(state().socket).toBeNull());
  let answer = (_: OfflineChat) => {};
  // Keeps the answer open, so that the test can give it after the server's snapshot has come.
  offline.getChat.mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  answer(copy([message('old', 0)]));
  await pause(0);
  expect(ids()).toEqual(['m3']);
});

test('has the offline copy know when an agent is done', async () => {
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ agents: [agent('a', { status: 'running' })], hasMoreHistory: true }));
    socket.emit('agents', [agent('a')]);
  };
  enter();
  // The copy has to be written even though no message changed, hence the empty list of messages
  // next to the new agents.
  const copied = expect.objectContaining({ agents: [agent('a')] });
  await vi.waitFor(() => expect(offline.upsertMessages).toHaveBeenLastCalledWith(room.id, [], copied));
});

test('asks again for replies that still stream when their agent has stopped', async () => {
  const half = message('half', 5, { agentId: 'a', content: 'Hal', status: 'streaming' });
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot({ messages: [half], agents: [agent('a')], hasMoreByAgent: { a: false } }));
    socket.emit('agent-status', 'a', 'idle');
    socket.on('resync-agent-messages', () =>
      socket.emit('chat-resync', { messages: [{ ...half, content: 'Half and half', status: 'done' }] }),
    );
  };
  enter();
  await vi.waitFor(() => expect(state().messages[0]).toMatchObject({ content: 'Half and half', status: 'done' }));
  // One request is enough, and it starts from the time of the reply that still streams, 5.
  expect(received('resync-agent-messages')).toEqual([[{ agentId: 'a', sinceTs: 5 }]]);
});

test('asks for the chats of agents of which the snapshot says nothing, once for each', async () => {
  server.joined = (socket) =>
    void socket.emit(
      'room-snapshot',
      snapshot({ agents: [agent('a'), agent('b')], hasMoreHistory: true, hasMoreByAgent: { a: false } }),
    );
  enter();
  // The snapshot tells about a, even though it says false, so only b is asked for, without a
  // cursor.
  await vi.waitFor(() => expect(received('load-chat-history')).toEqual([[{ agentId: 'b' }]]));
  server.io.emit('agents', [agent('a'), agent('b'), agent('c')]);
  // The server has answered neither request, and still the repeated list asks for neither b nor c
  // again.
  server.io.emit('agents', [agent('a'), agent('b'), agent('c')]);
  await vi.waitFor(() => expect(received('load-chat-history')).toEqual([[{ agentId: 'b' }], [{ agentId: 'c' }]]));
});

test('who waited for control when the connection was lost can ask again', async () => {
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  room.actions.requestDrive('a', vi.fn());
  // No answer to the request can come over a lost line, so the disconnect handler clears it.
  await loseConnection();
  expect(state().pendingOutgoingDrive).toBeNull();
});

test('a request for control that was dismissed stays so after a reload, and one that was granted in vain comes back', async () => {
  const [ann, ben] = ['Ann', 'Ben'].map((name) => ({ id: name, socketId: name, name })) as [DriveRequest, DriveRequest];
  server.joined = (socket) => {
    socket.emit('room-snapshot', snapshot());
    socket.emit('drive-requests', { asked: [ann, ben], own: null });
  };
  enter();
  await vi.waitFor(() => expect(state().pendingRequests).toHaveLength(2));
  room.actions.dismissDriveRequest(ann);
  // An answered request is hidden at once in both cases, but only the dismissed one is remembered
  // beyond this room object.
  room.actions.grantDrive(ben, undefined, vi.fn());
  expect(state().answeredRequestIds).toEqual(['Ann', 'Ben']);
  leave();
  // Stands for the reload: built directly, it goes around the record that liveRoom keeps and
  // starts from the remembered dismissals alone. The server still lists Ben, so his request shows
  // again.
  room = new LiveRoom(room.id);
  enter();
  await vi.waitFor(() => expect(state().pendingRequests).toHaveLength(2));
  expect(state().answeredRequestIds).toEqual(['Ann']);
});

test('a revert is over once an older server, which gives no answer, tells so', async () => {
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  const [done, refused] = ['m1', 'm2'].map((messageId) => room.actions.revertChanges({ messageId, agentId: 'a' }));
  await vi.waitFor(() => expect(received('revert-changes')).toHaveLength(2));
  // Names its message, so it settles the first revert and leaves the second open. The error
  // further down carries only the name of the refused event, which is why one revert is left by
  // then.
  server.io.emit('changes-reverted', { messageId: 'm1' });
  expect(await done).toBeNull();
  server.io.emit('error', 'a.ts was changed since', 'revert-changes');
  expect(await refused).toBe('a.ts was changed since');
});

test('sends what people do as the server reads it', async () => {
  enter();
  await vi.waitFor(() => expect(state().isLive).toBe(true));
  const { actions } = room;
  actions.sendPlove('Hi', 'a', { attachmentIds: [], docIds: ['d'] });
  // An empty list of attachments isn't sent, so nothing remains of the extras and null goes out.
  // Without an agent the text moves to the first place.
  actions.sendPlove('All', undefined, { attachmentIds: [] });
  actions.sendSpaceMessage('Post');
  const onRefused = vi.fn();
  actions.requestDrive('a', onRefused);
  expect(state().pendingOutgoingDrive).toEqual({ agentId: 'a' });
  const request = { socketId: 'socket', name: 'Ann' };
  actions.grantDrive(request, undefined, onRefused);
  // With an agent given, its id goes first and the socket second; without one, the socket goes
  // first and null follows.
  actions.grantDrive(request, 'a', onRefused);
  actions.decideApproval('q', true, false, onRefused);
  actions.decideApproval('q', true, true, onRefused);
  actions.revertChanges({ messageId: 'm', agentId: 'a' });
  actions.leaveRoom();
  // Events arrive in the order they were sent, so once the last one is there, all before it are
  // too.
  await vi.waitFor(() => expect(received('leave-room')).toHaveLength(1));
  // Compares the whole record, so an event too many or out of order fails as well. The functions
  // are the callbacks through which the server can answer.
  expect(server.received).toEqual([
    ['typing-stop', 'a'],
    ['plove-message', 'a', 'Hi', { docIds: ['d'] }],
    ['typing-stop', null],
    ['plove-message', 'All', null, null],
    ['space-message', 'Post', {}],
    ['request-drive', 'a', expect.any(Function)],
    ['grant-drive', 'socket', null, expect.any(Function)],
    ['grant-drive', 'a', 'socket', expect.any(Function)],
    ['tool-approval-decision', 'q', true, null, expect.any(Function)],
    ['tool-approval-decision', 'q', true, { alwaysAllow: true }, expect.any(Function)],
    ['revert-changes', { roomId: room.id, messageId: 'm', agentId: 'a' }, expect.any(Function)],
    ['leave-room'],
  ]);
});
