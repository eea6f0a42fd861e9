import type { OfflineChat } from '../../../common/desktop';
import type { RoomClientEvents } from '../../../common/room-events';
import { desktop, platformConfig } from '../../api/platform';
import { showToast } from '../../kit/toast';
import { createStore } from '../../lib/store';
import { createOutbox, type Outbox } from './outbox';
import { dismissedRequests, type RoomActions, roomActions } from './room-actions';
import { openRoomLine, type RoomLine } from './room-socket';
import { EMPTY_ROOM, ROOM_REDUCERS, type RoomSocketState, withChange } from './room-state';
import { createTranscript, type RoomTranscript } from './room-transcript';

const { offline } = platformConfig;

const FRAME_MS = 16;

/** Their composers, dialogs and panels listen for what the server refuses. */
const SAY_THEMSELVES: (keyof RoomClientEvents)[] = ['plove-message', 'space-message', 'flag-review', 'request-diff'];

/** What a place that shows the room does when the server puts the person out; false leaves the rest to the room. */
export type OnKicked = (reason?: string) => unknown;

/**
 * A room as this window knows it: one state and one connection, however many views show it. They live from the first view
 * to the last, and until what was sent has arrived. Views hold the object, which never changes.
 */
export class LiveRoom {
  readonly actions: RoomActions & Pick<RoomTranscript, 'loadOlderHistory'> & Pick<Outbox, 'send'>;
  private state: RoomSocketState = { ...EMPTY_ROOM, answeredRequestIds: dismissedRequests() };
  private readonly told = createStore(this.state);
  readonly getState = (): RoomSocketState => this.state;
  readonly subscribe = this.told.subscribe;
  private telling: ReturnType<typeof setTimeout> | undefined;
  private readonly views = new Set<{ onKicked: OnKicked }>();
  /** The reload count with which each tab has entered since the connection was opened. */
  private readonly reloadKeys = new Map<string, number>();
  private running: { line: RoomLine; transcript: RoomTranscript } | null = null;
  private readonly outbox: Outbox;
  private copy: Promise<OfflineChat | null> | null = null;

  constructor(readonly id: string) {
    const actions = roomActions(id, this.getState, this.change);
    this.outbox = createOutbox(this.getState, this.change, actions, () => this.stopIfUnused());
    this.actions = {
      ...actions,
      send: this.outbox.send,
      loadOlderHistory: (agentId) => this.running?.transcript.loadOlderHistory(agentId),
    };
  }

  private change = (change: Partial<RoomSocketState> | null): void => {
    this.state = withChange(this.state, change);
    this.tell();
  };

  /**
   * The same for what agents do: the state has it at once, and the views hear of it together, with the next frame. Several
   * at work say more than a screen can show.
   */
  private takeIn = (change: Partial<RoomSocketState> | null): void => {
    this.state = withChange(this.state, change);
    this.telling ??= setTimeout(this.tell, FRAME_MS);
  };

  /** Has the views know all that the state holds. */
  tell = (): void => {
    clearTimeout(this.telling);
    this.telling = undefined;
    this.told.set(this.state);
  };

  /** Asks for the offline copy while the first view is still being rendered. */
  expect = (): void => {
    this.copy = this.running ? null : offline.getChat(this.id);
    this.copy?.catch(() => {});
  };

  /**
   * Counts one more view until the answer is called. The name is the one that others see when the account has none. A tab
   * that comes back reloaded gets a new connection and state.
   */
  enter(name: string, onKicked: OnKicked, { tabId = '', reloadKey = 0 } = {}): () => void {
    if ((this.reloadKeys.get(tabId) ?? reloadKey) !== reloadKey) this.stop();
    this.reloadKeys.set(tabId, reloadKey);
    const view = { onKicked };
    this.views.add(view);
    if (this.running) this.running.line.join(name);
    else this.start(name);
    return () => {
      this.views.delete(view);
      this.stopIfUnused();
    };
  }

  /** What is on its way goes back to its writer. */
  returnSent(): void {
    this.outbox.leave();
  }

  private stopIfUnused(): void {
    // The room often opens again at once, in another view or under another name.
    setTimeout(() => this.views.size > 0 || !this.outbox.isEmpty() || this.stop());
  }

  private start(name: string): void {
    const line = openRoomLine(this.id, name);
    const { socket } = line;
    const transcript = createTranscript(
      this.id,
      socket,
      this.getState,
      this.takeIn,
      this.copy ?? offline.getChat(this.id),
    );
    this.copy = null;
    this.running = { line, transcript };
    this.change({ socket });

    socket.on('connect', () => this.change({ connected: true, refusal: '', mySocketId: socket.id ?? null }));
    // Without its generation the server only wants another token.
    socket.on('connect_error', ({ message, data }: Error & { data?: unknown }) =>
      this.change({ refusal: data ? message : '' }),
    );
    socket.on('disconnect', () => {
      // Who waits for control of an agent by then, the server says again.
      const over = {
        pendingOutgoingDrive: null,
        pendingRequests: [],
        listsRequests: false,
        spaceTypists: [],
        typingByAgent: {},
      };
      this.change({ connected: false, ...over });
      transcript.disconnected();
      this.outbox.disconnected();
    });
    for (const [event, reduce] of Object.entries(ROOM_REDUCERS)) {
      const take = reduce as (state: RoomSocketState, ...args: unknown[]) => Partial<RoomSocketState> | null;
      const change = event === 'agent-status' ? this.takeIn : this.change;
      socket.on(event as 'error', (...args) => change(take(this.getState(), ...args)));
    }
    for (const { handlers } of [transcript, this.outbox])
      for (const [event, handler] of Object.entries(handlers)) socket.on(event as 'error', handler as never);
    socket.on('error', (sentence, refused = 'plove-message') => {
      console.warn('Server error:', sentence);
      // Whoever sent it says so in place of the rest.
      if (!SAY_THEMSELVES.includes(refused)) showToast(sentence, 'danger');
    });
    socket.on('drive-request-expired', () => showToast('Nobody answered your request for control.'));
    socket.on('kicked', (reason) => {
      console.warn('Kicked:', reason);
      this.returnSent();
      for (const { onKicked } of [...this.views]) onKicked(reason || undefined);
    });
  }

  private stop(): void {
    this.returnSent();
    this.outbox.disconnected();
    this.running?.line.close();
    this.running?.transcript.end();
    this.running = null;
    this.reloadKeys.clear();
    // Who comes back soon isn't asked again for what they have dismissed.
    this.change({ ...EMPTY_ROOM, answeredRequestIds: this.getState().answeredRequestIds });
  }
}

const rooms = new Map<string, LiveRoom>();

const returnAllSent = () => {
  for (const room of rooms.values()) room.returnSent();
};
// What one person has sent never goes out in the name of the next.
desktop.auth.onChange(returnAllSent);
window.addEventListener('pagehide', returnAllSent);

/** The window's one record of that room; next to nothing while no view shows it. */
export function liveRoom(roomId: string): LiveRoom {
  const room = rooms.get(roomId) ?? new LiveRoom(roomId);
  rooms.set(roomId, room);
  return room;
}
