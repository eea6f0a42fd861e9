import type { AutomationAction } from '../../common/automations';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, conflict, forbidden, notFound } from '../core/failure';
import { type ConnectionRow, connectionIn } from '../integrations/connection';
import { requireJobRights } from '../jobs/rights';
import { type RoomAccess, requireRoomRole, roomAccess, roomById } from '../rooms/room';
import { seatOf } from '../rooms/seat';
import { slackWebhookOf } from '../rooms/slack-webhook';
import { isManager, roleIn } from '../workspaces/workspace-of';
import { type AutomationRow, automationById, type Settings } from './automation';

type Somebody = { id: string };

export function mayManage(db: Database, person: Somebody, { org_id, owner_id }: AutomationRow): boolean {
  const role = roleIn(db, org_id, person.id);
  return role !== null && (owner_id === person.id || isManager({ role }));
}

export function visibleAutomation(db: Database, person: Somebody, id: string | undefined): AutomationRow {
  const automation = id ? automationById(db, id) : undefined;
  if (automation && roleIn(db, automation.org_id, person.id)) return automation;
  throw notFound('That automation doesn’t exist, or it belongs to a workspace that you aren’t in.');
}

export function managedAutomation(db: Database, person: Somebody, id: string | undefined): AutomationRow {
  const automation = visibleAutomation(db, person, id);
  if (mayManage(db, person, automation)) return automation;
  throw forbidden('Only the automation’s owner and the workspace’s admins can do that.');
}

/** Whether the person may know what came of a run: that of a room's agent is for those who may open the room. */
export const seesRun = (db: Database, person: Somebody, { room_id }: { room_id: string | null }): boolean =>
  room_id === null || roomAccess(db, person, room_id) !== null;

export function requireSeesRun(db: Database, person: Somebody, run: { room_id: string | null }): void {
  if (!seesRun(db, person, run)) throw forbidden('This run belongs to a session that isn’t open to you.');
}

function inWorkspace(access: RoomAccess, orgId: string): RoomAccess {
  if (access.room.org_id !== orgId) throw badInput('That session belongs to another workspace.');
  return access;
}

export function requireSeat(db: Database, person: Somebody, orgId: string, roomId: string, agentId: string) {
  const access = inWorkspace(requireRoomRole(db, person, roomId, 'direct', agentId), orgId);
  return { access, seat: seatOf(db, roomId, agentId) };
}

/** The person must be allowed to use where the runs go: the room's agent, else the machine. */
export function requireRunner(db: Database, person: Somebody, orgId: string, settings: Settings): void {
  const { notification_only, room_id, agent_id, machine_id } = settings;
  if (notification_only) return;
  if (room_id && agent_id) requireSeat(db, person, orgId, room_id, agent_id);
  else if (room_id || agent_id) throw badInput('Choose a session and one of its agents.');
  else requireJobRights(db, person.id, orgId, machine_id);
}

export function requireRoomToPostIn(db: Database, person: Somebody, orgId: string, roomId: string): RoomAccess {
  const access = inWorkspace(requireRoomRole(db, person, roomId, 'engage'), orgId);
  if (access.room.status === 'archived') throw conflict('That session is archived, so nothing can be posted in it.');
  return access;
}

/** Checks the rooms and people that the actions name, but for those that were there `before`. */
export function requireActions(
  db: Database,
  person: Somebody,
  orgId: string,
  actions: AutomationAction[],
  before: AutomationAction[] = [],
): void {
  const known = new Set(before.map((action) => JSON.stringify(action)));
  const knownPeople = before.flatMap((action) => (action.type === 'notify' ? action.memberIds : []));
  for (const action of actions) {
    if (known.has(JSON.stringify(action))) continue;
    if (action.type === 'space_post') {
      requireRoomToPostIn(db, person, orgId, action.roomId);
    } else if (action.recipients === 'selected') {
      if (action.memberIds.length === 0) throw badInput('Choose the people who get the notice.');
      if (action.memberIds.some((id) => !knownPeople.includes(id) && !roleIn(db, orgId, id))) {
        throw badInput('Only members of the workspace can get the notice.');
      }
    }
  }
}

/** Refuses a notice that would only go to Slack where no webhook takes it, but for those that were there `before`. */
export function requireReachable(ctx: ServerContext, settings: Settings, before: AutomationAction[] = []): void {
  const { notification_only, room_id, actions } = settings;
  const room = !notification_only && room_id ? roomById(ctx.db, room_id) : undefined;
  if (room ? slackWebhookOf(ctx, room) : ctx.config.slackWebhookUrl) return;
  const known = new Set(before.map((action) => JSON.stringify(action)));
  const isUnheard = (action: AutomationAction) =>
    action.type === 'notify' && action.channels.length > 0 && action.channels.every((channel) => channel === 'slack');
  if (!(JSON.parse(actions) as AutomationAction[]).some((each) => isUnheard(each) && !known.has(JSON.stringify(each))))
    return;
  const where = room ? `Connect one in the settings of “${room.name}”` : 'Ask whoever runs this server to set one';
  throw badInput(`No Slack webhook is connected, so the notice would reach nobody. ${where}, or choose “In-app” too.`);
}

/** The workspace's connection, or the person's own. */
export function requireConnection(db: Database, person: Somebody, orgId: string, id: string): ConnectionRow {
  const connection = connectionIn(db, orgId, id);
  if (connection.scope === 'org' || connection.person_id === person.id) return connection;
  throw forbidden(
    'That connection is somebody else’s own. Choose one of the workspace’s, or of whoever the runs act as.',
  );
}

/** Whether what a room's agent says may go to whoever the automation's managers choose. */
export function isOpenToWorkspace(db: Database, roomId: string | null): boolean {
  const room = roomId ? roomById(db, roomId) : undefined;
  return !room || room.visibility === 'team' || isPersonalOrganizationId(room.org_id);
}
