import type { ChatMessage } from '../../common/chat';
import {
  MAX_OFFLINE_ROOMS,
  type OfflineChat,
  type OfflineUpsertPatch,
  type TranscriptCommitOptions,
} from '../../common/desktop';
import { parseJson } from '../../common/json-record';
import type { RoomInfo } from '../../common/rooms';
import type { TranscriptPage } from '../../common/transcript-pages';
import { isPersonalWorkspace } from '../../common/workspaces';
import type { Connection, OfflineDatabase } from './database';
import { asMessages, insertMessages, type PackedMessage, trimMessages } from './messages';

const BACKFILL_FRESH_MS = 15 * 60_000;
const BACKFILL_RETRY_MS = 60_000;

/** One answer carries at most this much of a transcript, so that reading and sending it never holds the host up. */
const PAGE_MESSAGES = 200;
const PAGE_CHARS = 1_000_000;

interface StateRow {
  agents_json: string;
  has_more: number;
  has_more_by_agent: string;
  synced_at: number;
}

interface MessageRow {
  message_id: string;
  ts: number;
  json: string;
}

function roomIdOk(id: unknown): id is string {
  return typeof id === 'string' && id.length >= 1 && id.length <= 128 && !id.includes('\0');
}

/** The usable room records of a page's list. */
function asRooms(list: unknown): RoomInfo[] {
  return Array.isArray(list) ? list.filter((room) => roomIdOk(room?.id)) : [];
}

/** Stores room records. A room that is there already moves to the given workspace only when `moves` is set. */
function roomWriter(db: Connection, userId: string, scopeKey: string, moves: boolean) {
  const now = Date.now();
  const upsert = db.prepare(
    `INSERT INTO rooms (user_id, room_id, scope_key, json, updated_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (user_id, room_id) DO UPDATE SET json = excluded.json, updated_at = excluded.updated_at,
       scope_key = ${moves ? 'excluded.scope_key' : 'scope_key'}`,
  );
  return (room: RoomInfo) =>
    upsert.run(
      userId,
      room.id,
      scopeKey || (isPersonalWorkspace(room.orgId) ? 'personal' : room.orgId),
      JSON.stringify(room),
      now,
    );
}

function deleteRoomData(db: Connection, userId: string, roomId: string): void {
  for (const table of ['messages', 'room_state', 'rooms']) {
    db.prepare(`DELETE FROM ${table} WHERE user_id = ? AND room_id = ?`).run(userId, roomId);
  }
}

/** Changes a room's state row, which is made when it is missing; a sync time of 0 leaves the stored one. */
function applyPatch(db: Connection, userId: string, roomId: string, patch: OfflineUpsertPatch, syncedAt = 0): void {
  db.prepare('INSERT OR IGNORE INTO room_state (user_id, room_id) VALUES (?, ?)').run(userId, roomId);
  const { agents, hasMoreHistory, hasMoreByAgent, clearHasMoreByAgent } = patch;
  let byAgent: Record<string, boolean> | null = null;
  if (clearHasMoreByAgent) {
    byAgent = {};
  } else if (hasMoreByAgent) {
    const held = db
      .prepare<string[], string>('SELECT has_more_by_agent FROM room_state WHERE user_id = ? AND room_id = ?')
      .pluck();
    byAgent = { ...parseJson<object>(held.get(userId, roomId)), ...hasMoreByAgent };
  }
  db.prepare(
    `UPDATE room_state SET
       agents_json = coalesce(@agents, agents_json),
       has_more = coalesce(@hasMore, has_more),
       has_more_by_agent = coalesce(@byAgent, has_more_by_agent),
       synced_at = coalesce(@syncedAt, synced_at)
     WHERE user_id = @userId AND room_id = @roomId`,
  ).run({
    userId,
    roomId,
    agents: agents ? JSON.stringify(agents) : null,
    hasMore: hasMoreHistory === undefined ? null : Number(Boolean(hasMoreHistory)),
    byAgent: byAgent && JSON.stringify(byAgent),
    syncedAt: syncedAt || null,
  });
}

/** What of a room's transcript was copied, as the server names it. */
export interface OfflineCopy {
  /** The name of all of it, once it was there. */
  tag?: string;
  pages: TranscriptPage[];
}

/** Null where nothing is kept of the room, or nothing any more. */
function readCopy(db: Connection, userId: string, roomId: string): OfflineCopy | null {
  const held = db
    .prepare<string[], string>('SELECT copy FROM room_state WHERE user_id = ? AND room_id = ?')
    .pluck()
    .get(userId, roomId);
  return held === undefined ? null : (parseJson<OfflineCopy>(held) ?? { pages: [] });
}

/** What is to be copied yet of a transcript's pages. */
export function missingPages({ pages: held }: OfflineCopy, pages: TranscriptPage[]): TranscriptPage[] {
  const known = new Set(held.map(({ from, digest }) => `${from} ${digest}`));
  return pages.filter(({ from, digest }) => !known.has(`${from} ${digest}`));
}

const writeCopy = (db: Connection, userId: string, roomId: string, copy: OfflineCopy) =>
  db
    .prepare('UPDATE room_state SET copy = ? WHERE user_id = ? AND room_id = ?')
    .run(JSON.stringify(copy), userId, roomId);

/** Stores messages as all that the room has between two times. */
function replaceMessages(
  db: Connection,
  userId: string,
  roomId: string,
  messages: PackedMessage[],
  { from, until }: Pick<TranscriptPage, 'from' | 'until'>,
): void {
  insertMessages(db, userId, roomId, messages);
  const given = new Set(messages.map(({ message }) => message.id));
  const held = db
    .prepare<unknown[], string>(
      'SELECT message_id FROM messages WHERE user_id = ? AND room_id = ? AND ts BETWEEN ? AND ?',
    )
    .pluck()
    .all(userId, roomId, from, until);
  const remove = db.prepare('DELETE FROM messages WHERE user_id = ? AND room_id = ? AND message_id = ?');
  for (const id of held) {
    if (!given.has(id)) remove.run(userId, roomId, id);
  }
}

/** Notes that the room is held as the server has it now. */
function finishSync(db: Connection, userId: string, roomId: string, options: TranscriptCommitOptions): void {
  const { complete, room, agents } = options;
  if (room?.id === roomId) roomWriter(db, userId, '', false)(room);
  const cut = trimMessages(db, userId, roomId);
  const patch = { agents, hasMoreHistory: cut || !complete, clearHasMoreByAgent: complete && !cut };
  applyPatch(db, userId, roomId, patch, Date.now());
}

export type OfflineCache = ReturnType<typeof offlineCache>;

/** What is kept of the workspace for times without the server, each person's apart from everybody else's. */
export function offlineCache(database: OfflineDatabase) {
  return {
    /** The cached rooms of a workspace, newest save first. */
    listOfflineRooms(userId: string, scopeKey: string): RoomInfo[] {
      return database.use([], (db) => {
        const rows = db
          .prepare<[string], { scope_key: string; json: string }>(
            'SELECT scope_key, json FROM rooms WHERE user_id = ? ORDER BY updated_at DESC',
          )
          .all(userId);
        return rows.flatMap((row) => {
          const room = parseJson<RoomInfo>(row.json);
          if (!room?.id) return [];
          const matches = row.scope_key === scopeKey || (room.orgId || 'personal') === scopeKey;
          return matches ? room : [];
        });
      });
    },

    getOfflineRoom(userId: string, roomId: string): RoomInfo | null {
      if (!roomIdOk(roomId)) return null;
      return database.use(null, (db) => {
        const held = db.prepare<string[], string>('SELECT json FROM rooms WHERE user_id = ? AND room_id = ?').pluck();
        const room = parseJson<RoomInfo>(held.get(userId, roomId));
        return room?.id ? room : null;
      });
    },

    /** A page of a room's transcript: the newest messages, or those just older than `before`. */
    getOfflineChat(userId: string, roomId: string, before?: { ts: number; id: string }): OfflineChat | null {
      if (!roomIdOk(roomId)) return null;
      return database.use(null, (db) => {
        const state = db
          .prepare<string[], StateRow>('SELECT * FROM room_state WHERE user_id = ? AND room_id = ?')
          .get(userId, roomId);
        const rows = db
          .prepare<unknown[], MessageRow>(
            `SELECT message_id, ts, json FROM messages
             WHERE user_id = ? AND room_id = ? ${before ? 'AND (ts, message_id) < (?, ?)' : ''}
             ORDER BY ts DESC, message_id DESC LIMIT ${PAGE_MESSAGES + 1}`,
          )
          .iterate(userId, roomId, ...(before ? [before.ts, before.id] : []));
        const messages: OfflineChat['messages'] = [];
        let read = 0;
        let length = 0;
        let oldest: { ts: number; id: string } | undefined;
        let olderCached: OfflineChat['olderCached'];
        for (const row of rows) {
          if (read === PAGE_MESSAGES || (read > 0 && length + row.json.length > PAGE_CHARS)) {
            olderCached = oldest;
            break;
          }
          read += 1;
          length += row.json.length;
          oldest = { ts: row.ts, id: row.message_id };
          const message = parseJson<ChatMessage>(row.json);
          if (message?.id) messages.push(message);
        }
        if (read === 0 && !before && !state?.synced_at) return null;
        return {
          messages: messages.reverse(),
          agents: parseJson<OfflineChat['agents']>(state?.agents_json) ?? [],
          hasMoreHistory: state?.has_more === 1,
          hasMoreByAgent: parseJson<OfflineChat['hasMoreByAgent']>(state?.has_more_by_agent) ?? {},
          syncedAt: state?.synced_at ?? 0,
          ...(olderCached && { olderCached }),
        };
      });
    },

    /** Stores rooms; with a replace key they are all that its workspace still has. */
    saveOfflineRooms(userId: string, list: unknown, replaceScopeKey = ''): void {
      database.change(undefined, (db) => {
        const write = roomWriter(db, userId, replaceScopeKey, true);
        for (const room of asRooms(list).slice(0, MAX_OFFLINE_ROOMS)) write(room);
        if (!replaceScopeKey) return;
        const places = new Map((Array.isArray(list) ? list : []).map((room, place) => [room?.id ?? room, place]));
        const date = db.prepare('UPDATE rooms SET updated_at = ? WHERE user_id = ? AND room_id = ?');
        const now = Date.now();
        const held = db
          .prepare<string[], string>('SELECT room_id FROM rooms WHERE user_id = ? AND scope_key = ?')
          .pluck()
          .all(userId, replaceScopeKey);
        for (const roomId of held) {
          const place = places.get(roomId);
          if (place === undefined) deleteRoomData(db, userId, roomId);
          // Each counts as older than the one before it, which keeps the list's order.
          else date.run(now - place, userId, roomId);
        }
      });
    },

    /** Notes that a page opened the room now. */
    touchOfflineRoom(userId: string, roomId: string): void {
      if (!roomIdOk(roomId)) return;
      database.use(undefined, (db) => {
        db.prepare(
          `INSERT INTO room_state (user_id, room_id, opened_at) VALUES (?, ?, ?)
           ON CONFLICT (user_id, room_id) DO UPDATE SET opened_at = excluded.opened_at`,
        ).run(userId, roomId, Date.now());
      });
    },

    upsertOfflineMessages(userId: string, roomId: string, list: unknown, patch: OfflineUpsertPatch = {}): void {
      if (!roomIdOk(roomId)) return;
      const messages = asMessages(list);
      database.change(undefined, (db) => {
        const cut = insertMessages(db, userId, roomId, messages) > 0 && trimMessages(db, userId, roomId);
        applyPatch(db, userId, roomId, cut ? { ...patch, hasMoreHistory: true } : patch);
      });
    },

    /** The copy is as new as the server's; false where there is none. */
    confirmOfflineTranscript: (userId: string, roomId: string): boolean =>
      database.use(
        false,
        (db) =>
          db
            .prepare('UPDATE room_state SET synced_at = ? WHERE user_id = ? AND room_id = ? AND synced_at > 0')
            .run(Date.now(), userId, roomId).changes > 0,
      ),

    /** Stores a transcript as the server has it; a complete one replaces what is held up to its newest message. */
    commitOfflineTranscript(userId: string, roomId: string, list: unknown, options: TranscriptCommitOptions): void {
      if (!roomIdOk(roomId)) return;
      const messages = asMessages(list);
      const newest = messages.reduce((ts, { message }) => Math.max(ts, message.ts), Number.NEGATIVE_INFINITY);
      const until = messages.length > 0 ? newest : Number.POSITIVE_INFINITY;
      database.change(undefined, (db) => {
        if (options.complete) {
          replaceMessages(db, userId, roomId, messages, { from: Number.NEGATIVE_INFINITY, until });
        } else {
          insertMessages(db, userId, roomId, messages);
        }
        finishSync(db, userId, roomId, options);
      });
    },

    getOfflineCopy: (userId: string, roomId: string): OfflineCopy | null =>
      database.use(null, (db) => readCopy(db, userId, roomId)),

    /**
     * Stores a page of a copy that is under way, which goes on from there whatever ends it. A room that was cleared away
     * meanwhile doesn't come back.
     */
    saveOfflinePage(userId: string, roomId: string, page: TranscriptPage, list: unknown): void {
      const messages = asMessages(list);
      database.change(undefined, (db) => {
        const copy = readCopy(db, userId, roomId);
        if (!copy) return;
        replaceMessages(db, userId, roomId, messages, page);
        applyPatch(db, userId, roomId, { hasMoreHistory: true });
        const others = copy.pages.filter(({ from, until }) => until < page.from || from > page.until);
        writeCopy(db, userId, roomId, { pages: [...others, page] });
      });
    },

    /** Ends a copy. If some of its pages were cleared away meanwhile, the next one brings them. */
    finishOfflineCopy(userId: string, roomId: string, copy: OfflineCopy, options: TranscriptCommitOptions): void {
      database.change(undefined, (db) => {
        const held = readCopy(db, userId, roomId);
        if (!held || missingPages(held, copy.pages).length > 0) return;
        finishSync(db, userId, roomId, options);
        writeCopy(db, userId, roomId, copy);
      });
    },

    /**
     * Up to five recently opened rooms whose copy is old, the oldest first. They are marked as tried, so that several
     * windows that ask one after another get different ones.
     */
    claimOfflineBackfill(userId: string, limit: number): string[] {
      const count = Math.min(5, Math.max(1, Math.floor(limit) || 1));
      const now = Date.now();
      return database.change([], (db) => {
        const claimed = db
          .prepare<unknown[], string>(
            `SELECT room_id FROM (
               SELECT * FROM room_state WHERE user_id = ? AND opened_at > 0 ORDER BY opened_at DESC LIMIT 25)
             WHERE synced_at < ? AND attempted_at < ?
             ORDER BY synced_at, opened_at DESC LIMIT ?`,
          )
          .pluck()
          .all(userId, now - BACKFILL_FRESH_MS, now - BACKFILL_RETRY_MS, count)
          .filter(roomIdOk);
        const mark = db.prepare('UPDATE room_state SET attempted_at = ? WHERE user_id = ? AND room_id = ?');
        for (const roomId of claimed) mark.run(now, userId, roomId);
        return claimed;
      });
    },

    wipeOfflineUser(userId: string): void {
      database.change(undefined, (db) => {
        for (const table of ['messages', 'room_state', 'rooms']) {
          db.prepare(`DELETE FROM ${table} WHERE user_id = ?`).run(userId);
        }
      });
    },
  };
}
