import type { RoomClientEvents } from '../../../common/room-events';
import { desktop } from '../../api/platform';
import { showToast } from '../../kit/toast';
import { type RoomActions, roomActions } from './room-actions';
import { openRoomLine, type RoomLine } from './room-socket';
import { EMPTY_ROOM, ROOM_REDUCERS, type RoomSocketState, withChange } from './room-state';
import { createTranscript, type RoomTranscript } from './room-transcript';

/** Their composers, dialogs and panels listen for what the server refuses. */
const SAY_THEMSELVES: (keyof RoomClientEvents)[] = ['plove-message', 'space-message', 'flag-review', 'request-diff'];

/** What a place that shows the room does when the server puts the person out. */
/** False leaves the rest to the room. */
export type OnKicked = (reason?: string) => unknown;

/**
 * A room as this window knows it: one state and one connection, however many views show it. They live from the first view
 * to the last, and until what was sent has arrived. Views hold the object, which never changes, and read its state with
 * `useRoomState`.
 */
export class LiveRoom {
  readonly actions: RoomActions & Pick<RoomTranscript, 'loadOlderHistory'>;
  private state = EMPTY_ROOM;
  private readonly listeners = new Set<() => void>();
  private readonly views = new Set<{ onKicked: OnKicked }>();
  /** What is on its way to the server: how to tell each sender that the connection ends before. */
  private readonly errands = new Set<() => void>();
  /** The reload count with which each tab has entered since the connection was opened. */
  private readonly reloadKeys = new Map<string, number>();
  private running: { line: RoomLine; transcript: RoomTranscript } | null = null;

  constructor(readonly id: string) {
    this.actions = {
      ...roomActions(id, this.getState, this.change),
      loadOlderHistory: (agentId) => this.running?.transcript.loadOlderHistory(agentId),
    };
  }

  getState = (): RoomSocketState => this.state;

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  private change = (change: Partial<RoomSocketState> | null): void => {
    const next = withChange(this.state, change);
    if (next === this.state) return;
    this.state = next;
    for (const listener of [...this.listeners]) listener();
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

  get isShown(): boolean {
    return this.views.size > 0;
  }

  /**
   * Keeps the connection until the answer is called: whoever sends something may look elsewhere before it has arrived.
   * `onCut` is called if the connection ends all the same.
   */
  keepOpen = (onCut: () => void): (() => void) => {
    this.errands.add(onCut);
    return () => {
      if (this.errands.delete(onCut)) this.stopIfUnused();
    };
  };

  cutErrands(): void {
    for (const onCut of [...this.errands]) onCut();
  }

  private stopIfUnused(): void {
    // The room often opens again at once, in another view or under another name.
    setTimeout(() => this.views.size + this.errands.size > 0 || this.stop());
  }

  private start(name: string): void {
    const line = openRoomLine(this.id, name);
    const { socket } = line;
    const transcript = createTranscript(this.id, socket, this.getState, this.change);
    this.running = { line, transcript };
    this.change({ socket });

    socket.on('connect', () => this.change({ connected: true, mySocketId: socket.id ?? null }));
    socket.on('disconnect', () => {
      // Who waits for control of an agent by then, the server says again.
      const over = { pendingOutgoingDrive: null, pendingRequest: null, spaceTypists: [], typingByAgent: {} };
      this.change({ connected: false, ...over });
      transcript.disconnected();
    });
    for (const [event, reduce] of Object.entries(ROOM_REDUCERS)) {
      const take = reduce as (state: RoomSocketState, ...args: unknown[]) => Partial<RoomSocketState> | null;
      socket.on(event as 'error', (...args) => this.change(take(this.state, ...args)));
    }
    for (const [event, handler] of Object.entries(transcript.handlers)) socket.on(event as 'error', handler as never);
    socket.on('error', (sentence, refused = 'plove-message') => {
      console.warn('Server error:', sentence);
      // Whoever sent it says so in place of the rest.
      if (!SAY_THEMSELVES.includes(refused)) showToast(sentence, 'danger');
    });
    socket.on('drive-request-expired', () => showToast('Nobody answered your request for control.'));
    socket.on('kicked', (reason) => {
      console.warn('Kicked:', reason);
      this.cutErrands();
      for (const { onKicked } of [...this.views]) onKicked(reason || undefined);
    });
  }

  private stop(): void {
    this.cutErrands();
    this.running?.line.close();
    this.running?.transcript.end();
    this.running = null;
    this.reloadKeys.clear();
    this.change(EMPTY_ROOM);
  }
}

const rooms = new Map<string, LiveRoom>();

// What one person has sent never goes out in the name of the next.
desktop.auth.onChange(() => {
  for (const room of rooms.values()) room.cutErrands();
});

/** The window's one record of that room; next to nothing while no view shows it. */
export function liveRoom(roomId: string): LiveRoom {
  const room = rooms.get(roomId) ?? new LiveRoom(roomId);
  rooms.set(roomId, room);
  return room;
}
