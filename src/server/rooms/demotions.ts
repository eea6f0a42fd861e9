import type { Database } from '../core/database';
import { putRow } from '../core/insert-row';

// A lowered role is stored apart from the roster, so that it outlasts leaving.

export const demote = (db: Database, roomId: string, personId: string, at = Date.now()) =>
  putRow(db, 'room_demotions', { room_id: roomId, person_id: personId, at });

export const clearDemotion = (db: Database, roomId: string, personId: string) =>
  db.prepare('DELETE FROM room_demotions WHERE room_id = ? AND person_id = ?').run(roomId, personId);

/** When a manager made the person a viewer; null when none did, or they were raised since. */
export const demotedAt = (db: Database, roomId: string, personId: string): number | null =>
  db
    .prepare<string[], { at: number }>('SELECT at FROM room_demotions WHERE room_id = ? AND person_id = ?')
    .get(roomId, personId)?.at ?? null;
