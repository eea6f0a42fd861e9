import type {
  AgentAuthMode,
  AgentRuntime,
  CloudMeta,
  RoomAgent,
  RoomInfo,
  RoomListItem,
  RoomSeat,
} from '../../common/rooms';
import type { AgentBackendKind } from '../../common/worker';
import type { ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { afterCommit } from '../core/transaction';
import { pictureUrl } from '../pictures/picture';
import { roomChannel, toChannel } from '../runs/messages';
import { isManager, workspaceOf } from '../workspaces/workspace-of';
import { shownJob } from './integration-job';
import { peopleOnline } from './people';
import { type RoomAccess, type RoomRow, roomById } from './room';
import { agentRecord, type SeatRow, seatsOf } from './seat';

/** In an archived room nobody works any more, whatever the seats say. */
export function agentsOf({ db }: ServerContext, room: Pick<RoomRow, 'id' | 'status'>): RoomAgent[] {
  return seatsOf(db, room.id).map((seat) => {
    const agent = agentRecord(db, seat);
    return room.status === 'archived' ? { ...agent, status: 'stopped' } : agent;
  });
}

/** Shows the room its agents as they are now. */
export function broadcastAgents(ctx: ServerContext, roomId: string): void {
  afterCommit(ctx, () => {
    const room = roomById(ctx.db, roomId);
    if (room) toChannel(ctx, roomChannel(roomId)).emit('agents', agentsOf(ctx, room));
  });
}

/** Where the room's last agent in the cloud works. */
export function cloudMeta(db: Database, roomId: string): CloudMeta | undefined {
  const seat = seatsOf(db, roomId).findLast(({ runtime, repo_url }) => runtime === 'cloud' && repo_url);
  return (
    seat && {
      repoUrl: seat.repo_url!,
      ...(seat.branch && { branch: seat.branch }),
      ...(seat.starting_ref && { startingRef: seat.starting_ref }),
      ...(seat.pr_url && { prUrl: seat.pr_url }),
      autoCreatePR: seat.auto_create_pr === 1,
    }
  );
}

/** One of the two: the form that they fill in first refuses both. */
function repoOf(seat: Pick<SeatRow, 'repo_url' | 'repo_path' | 'runtime'> | undefined) {
  if (seat?.repo_url) return { repoUrl: seat.repo_url };
  return seat?.runtime === 'local' && seat.repo_path ? { repoPath: seat.repo_path } : {};
}

const distinct = <T>(values: T[]) => [...new Set(values)];

/** The room as the person sees it who may open it. */
export function roomInfo({ db }: ServerContext, { room, role, canManage }: RoomAccess): RoomInfo {
  const seats = seatsOf(db, room.id);
  // What the next agent is offered first.
  const latest = seats.findLast(({ kind }) => kind === null);
  const org = db.prepare<[string], { name: string }>('SELECT name FROM orgs WHERE id = ?').get(room.org_id)!;
  return {
    id: room.id,
    name: room.name,
    status: room.status,
    orgId: room.org_id,
    orgName: org.name,
    ownerId: room.owner_id,
    myRole: role,
    myCanManage: canManage,
    visibility: room.visibility,
    runtime: latest?.runtime ?? 'local',
    agentRuntimes: distinct(seats.map(({ runtime }) => runtime)),
    modelId: room.model_id,
    controlMode: room.control_mode,
    approvalMode: room.approval_mode,
    ...repoOf(latest),
    ...(latest?.runtime === 'local' && latest.machine_id && { defaultMachineId: latest.machine_id }),
    ...(latest?.pr_url && { prUrl: latest.pr_url }),
    ...(room.cursor_session_id && { cursorSessionId: room.cursor_session_id }),
    ...(room.integration_branch && { integrationBranch: room.integration_branch }),
    ...(room.integration_pr_url && { integrationPrUrl: room.integration_pr_url }),
    ...(room.integration_agent_id && { integrationAgentId: room.integration_agent_id }),
    ...(room.integration_job && { integrationJob: shownJob(room.integration_job) }),
    slackNotifyConfigured: false,
    createdAt: room.created_at,
  };
}

interface ListedRoom extends RoomRow {
  org_name: string;
  org_role: 'owner' | 'admin' | 'member' | null;
  my_role: 'owner' | 'editor' | 'viewer' | null;
  approvals: number;
}

interface ListedPerson {
  id: string;
  name: string;
  picture_id: string | null;
}

interface ListedSeat {
  id: string;
  room_id: string;
  label: string;
  kind: string | null;
  status: string;
  backend: AgentBackendKind;
  runtime: AgentRuntime;
  auth_mode: AgentAuthMode;
  repo_url: string | null;
  repo_path: string | null;
  pr_url: string | null;
  model_id: string;
  focus: string | null;
  /** Who has control of it, else who last gave it work. */
  person_id: string | null;
}

const MAX_FACES = 12;

function byRoom<Row, T>(rows: Row[], read: (row: Row) => [roomId: string, value: T]): Map<string, T[]> {
  const rooms = new Map<string, T[]>();
  for (const row of rows) {
    const [roomId, value] = read(row);
    const room = rooms.get(roomId);
    if (room) room.push(value);
    else rooms.set(roomId, [value]);
  }
  return rooms;
}

/**
 * The sessions of a workspace that the person may open, latest activity first. Those that other people invited them to
 * stand with the personal ones. Every window asks every few seconds, so a few questions to the store do for all of them.
 */
export function roomList(ctx: ServerContext, person: { id: string }, orgId?: string | null): RoomListItem[] {
  const { db } = ctx;
  const workspace = workspaceOf(db, person, orgId);
  const rooms = db
    .prepare<unknown[], ListedRoom>(
      `SELECT r.*, o.name AS org_name, w.role AS org_role, m.role AS my_role,
         (SELECT count(*) FROM approvals a WHERE a.room_id = r.id AND a.status = 'pending') AS approvals
       FROM rooms r JOIN orgs o ON o.id = r.org_id
       LEFT JOIN members w ON w.org_id = r.org_id AND w.person_id = @person
       LEFT JOIN room_members m ON m.room_id = r.id AND m.person_id = @person
       WHERE (r.org_id = @org OR (@isPersonal AND w.role IS NULL AND m.role IS NOT NULL))
         AND (m.role IS NOT NULL OR (r.visibility = 'team' AND w.role IS NOT NULL AND NOT EXISTS
           (SELECT 1 FROM room_removals x WHERE x.room_id = r.id AND x.person_id = @person)))
       ORDER BY r.active_at DESC, r.id`,
    )
    .all({ person: person.id, org: workspace.id, isPersonal: +workspace.isPersonal });
  const ids = JSON.stringify(rooms.map(({ id }) => id));
  const seats = byRoom(
    db
      .prepare<[string], ListedSeat>(
        `SELECT id, room_id, label, kind, status, backend, runtime, auth_mode, repo_url, repo_path, pr_url, model_id,
           focus, ifnull(driver_id, instructed_by) AS person_id
         FROM seats WHERE room_id IN (SELECT value FROM json_each(?)) ORDER BY room_id, created_at, rowid`,
      )
      .all(ids),
    (seat) => [seat.room_id, seat],
  );
  const members = byRoom(
    db
      .prepare<[string], [string, string]>(
        `SELECT room_id, person_id FROM room_members WHERE room_id IN (SELECT value FROM json_each(?))
         ORDER BY room_id, joined_at, person_id`,
      )
      .raw()
      .all(ids),
    (member) => member,
  );
  // The same few people are in most rooms.
  const people = new Map<string, ListedPerson & { avatarUrl: string | null }>();
  const named = new Set(
    [...members.values(), [...seats.values()].flat().flatMap(({ person_id }) => person_id ?? [])].flat(),
  );
  for (const person of db
    .prepare<[string], ListedPerson>(
      'SELECT id, name, picture_id FROM people WHERE id IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify([...named]))) {
    people.set(person.id, { ...person, avatarUrl: pictureUrl(ctx, person.picture_id) });
  }
  return rooms.map((room) => {
    const online = peopleOnline(ctx, room.id);
    const own = seats.get(room.id) ?? [];
    const roster = members.get(room.id) ?? [];
    const there = roster.filter((id) => online.has(id));
    const others = roster.filter((id) => !online.has(id)).slice(0, Math.max(0, MAX_FACES - there.length));
    const latest = own.findLast(({ kind }) => kind === null);
    return {
      id: room.id,
      name: room.name,
      status: room.status,
      visibility: room.visibility,
      createdAt: room.created_at,
      orgId: room.org_id,
      orgName: room.org_name,
      participantCount: online.size,
      memberCount: roster.length,
      memberPreview: [...there, ...others].map((id) => {
        const { name, avatarUrl } = people.get(id)!;
        return { userId: id, name, avatarUrl, online: online.has(id) };
      }),
      myCanManage: room.my_role === 'owner' || (room.org_role !== null && isManager({ role: room.org_role })),
      agentRuntimes: distinct(own.map(({ runtime }) => runtime)),
      agentAuthModes: distinct(own.map(({ auth_mode }) => auth_mode)),
      agentBackends: own.map(({ backend }) => backend),
      seats: own.map((seat): RoomSeat => {
        const person = people.get(seat.person_id ?? '');
        return {
          agentId: seat.id,
          agentLabel: seat.label,
          working: seat.status === 'running',
          ...(person && { userId: person.id, avatarUrl: person.avatarUrl }),
          name: person?.name ?? '',
          backend: seat.backend,
          ...(seat.focus && { focus: seat.focus }),
        };
      }),
      workingAgents: own.filter(({ status }) => status === 'running').length,
      pendingApprovals: room.approvals,
      ...repoOf(latest),
      ...(latest && { modelId: latest.model_id }),
      ...(latest?.pr_url && { prUrl: latest.pr_url }),
    };
  });
}
