import type { Feature } from '../core/app';
import { Failure } from '../core/failure';
import { afterCommit } from '../core/transaction';
import { memberRoom, workspaceRoom } from '../workspaces/leave';
import { hasRecentChange } from '../workspaces/recent-change';
import { membersOf, workspaceOf } from '../workspaces/workspace-of';
import { peopleToldOf } from './notice';
import { broadcastRead, noticesRoom, withdrawNotices } from './notify';
import { noticeRoutes } from './routes';
import { noticeMigrations } from './schema';

export const notices: Feature = {
  name: 'notices',
  migrations: noticeMigrations,
  register(api, ctx) {
    const { db, events } = ctx;

    noticeRoutes(api, ctx);

    const tellOfWorkspaces = (personId: string) =>
      afterCommit(ctx, () => ctx.io.to(noticesRoom(personId)).emit('workspaces-changed'));
    events.on('role-changed', tellOfWorkspaces);
    events.on('member-gone', (orgId, personId) => {
      withdrawNotices(ctx, personId, { orgId });
      tellOfWorkspaces(personId);
    });
    events.on('workspace-ending', (orgId) => {
      broadcastRead(ctx, peopleToldOf(db, { orgId }));
      for (const { userId } of membersOf(ctx, orgId)) tellOfWorkspaces(userId);
    });

    ctx.onRootSocket('notifications', (socket, person) => socket.join(noticesRoom(person.id)));

    // The events of a workspace; the host uses the one of the personal workspace to hear notices.
    ctx.onRootSocket('workspace', (socket, person, orgId) => {
      try {
        const { id } = workspaceOf(db, person, orgId);
        socket.join([noticesRoom(person.id), workspaceRoom(id), memberRoom(id, person.id)]);
        if (hasRecentChange(ctx, id)) socket.emit('recent-change');
      } catch (error) {
        if (!(error instanceof Failure)) throw error;
        socket.emit('error', { message: error.message });
        socket.disconnect(true);
      }
    });
  },
};
