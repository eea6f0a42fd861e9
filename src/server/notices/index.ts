import { z } from 'zod';
import type { Feature } from '../core/app';
import { Failure } from '../core/failure';
import { memberRoom, workspaceRoom } from '../workspaces/leave';
import { workspaceOf } from '../workspaces/workspace-of';
import { inboxOf, noticesRoom } from './notify';

export const notices: Feature = {
  name: 'notices',
  migrations: [
    `CREATE TABLE notices (
       id TEXT PRIMARY KEY,
       person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
       org_id TEXT REFERENCES orgs (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       title TEXT NOT NULL,
       body TEXT NOT NULL,
       room_name TEXT NOT NULL,
       room_id TEXT,
       href TEXT,
       read_at INTEGER,
       created_at INTEGER NOT NULL
     ) STRICT;
     CREATE INDEX notices_of_person ON notices (person_id, created_at);
     CREATE INDEX notices_by_age ON notices (created_at);
     CREATE INDEX notices_of_org ON notices (org_id);`,
  ],
  register(api, ctx) {
    const { db, events } = ctx;

    api.get('/notifications', ({ person }) => inboxOf(db, person.id));

    api.post(
      '/notifications/read',
      { schema: { body: z.object({ ids: z.array(z.string()).optional() }) } },
      ({ person, body }) => {
        db.prepare(
          `UPDATE notices SET read_at = @now WHERE person_id = @person AND read_at IS NULL
           AND (@ids IS NULL OR id IN (SELECT value FROM json_each(@ids)))`,
        ).run({ now: Date.now(), person: person.id, ids: body.ids ? JSON.stringify(body.ids) : null });
        return inboxOf(db, person.id);
      },
    );

    events.on('member-gone', (orgId, personId) => {
      db.prepare('DELETE FROM notices WHERE org_id = ? AND person_id = ?').run(orgId, personId);
    });

    ctx.onRootSocket('notifications', (socket, person) => socket.join(noticesRoom(person.id)));

    // The events of a workspace; the host uses the one of the personal workspace to hear notices.
    ctx.onRootSocket('workspace', (socket, person, orgId) => {
      try {
        const { id } = workspaceOf(db, person, orgId);
        socket.join([noticesRoom(person.id), workspaceRoom(id), memberRoom(id, person.id)]);
      } catch (error) {
        if (!(error instanceof Failure)) throw error;
        socket.emit('error', { message: error.message });
        socket.disconnect(true);
      }
    });
  },
};
