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
import type { Workshop } from '../core/app';
import type { Database } from '../core/database';
import { pictureUrl } from '../pictures/picture';
import { onceKept } from '../runs/keep';
import { roomChannel, tellRoom } from '../runs/messages';
import { isManager, workspaceOf } from '../workspaces/workspace-of';
import { shownJob } from './integration-job';
import { peopleOnline } from './people';
import type { RoomAccess, RoomRow } from './room';
import { agentRecord, type SeatRow, seatsOf } from './seat';

/** In an archived room nobody works any more, whatever the seats say. */
export function agentsOf({ db }: Workshop, room: Pick<RoomRow, 'id' | 'status'>): RoomAgent[] {
  return seatsOf(db, room.id).map((seat) => {
    const agent = agentRecord(db, seat);
    return room.status === 'archived' ? { ...agent, status: 'stopped' } : agent;
  });
}

/** Shows the room its agents as they are now. */
export function tellAgents(shop: Workshop, roomId: string): void {
  onceKept(shop, () => {
    const room = shop.db.prepare<[string], RoomRow>('SELECT * FROM rooms WHERE id = ?').get(roomId);
    if (room) tellRoom(shop, roomChannel(roomId)).emit('agents', agentsOf(shop, room));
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
export function roomInfo({ db }: Workshop, { room, role, canManage }: RoomAccess): RoomInfo {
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

interface ListedMember {
  room_id: string;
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
  person_id: string | null;
  person_name: string | null;
  picture_id: string | null;
}

const MOST_FACES = 12;

function byRoom<T extends { room_id: string }>(rows: T[]): Map<string, T[]> {
  const rooms = new Map<string, T[]>();
  for (const row of rows) {
    const room = rooms.get(row.room_id);
    if (room) room.push(row);
    else rooms.set(row.room_id, [row]);
  }
  return rooms;
}

/**
 * The sessions of a workspace that the person may open, latest activity first. Those that other people invited them to
 * stand with the personal ones. Every window asks every few seconds, so a few questions to the store do for all of them.
 */
export function roomList(shop: Workshop, person: { id: string }, orgId: string | undefined): RoomListItem[] {
  const { db } = shop;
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
        `SELECT s.*, p.id AS person_id, p.name AS person_name, p.picture_id
         FROM seats s LEFT JOIN people p ON p.id = ifnull(s.driver_id, s.instructed_by)
         WHERE s.room_id IN (SELECT value FROM json_each(?)) ORDER BY s.created_at, s.rowid`,
      )
      .all(ids),
  );
  const members = byRoom(
    db
      .prepare<[string], ListedMember>(
        `SELECT m.room_id, p.id, p.name, p.picture_id FROM room_members m JOIN people p ON p.id = m.person_id
         WHERE m.room_id IN (SELECT value FROM json_each(?)) ORDER BY m.joined_at, p.id`,
      )
      .all(ids),
  );
  return rooms.map((room) => {
    const online = peopleOnline(shop, room.id);
    const own = seats.get(room.id) ?? [];
    const people = members.get(room.id) ?? [];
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
      memberCount: people.length,
      memberPreview: people
        .map(({ id, name, picture_id }) => ({
          userId: id,
          name,
          avatarUrl: pictureUrl(shop, picture_id),
          online: online.has(id),
        }))
        .sort((a, b) => +b.online - +a.online)
        .slice(0, Math.max(MOST_FACES, online.size)),
      myCanManage: room.my_role === 'owner' || (room.org_role !== null && isManager({ role: room.org_role })),
      agentRuntimes: distinct(own.map(({ runtime }) => runtime)),
      agentAuthModes: distinct(own.map(({ auth_mode }) => auth_mode)),
      agentBackends: own.map(({ backend }) => backend),
      seats: own.map(
        (seat): RoomSeat => ({
          agentId: seat.id,
          agentLabel: seat.label,
          working: seat.status === 'running',
          ...(seat.person_id && { userId: seat.person_id, avatarUrl: pictureUrl(shop, seat.picture_id) }),
          name: seat.person_name ?? '',
          backend: seat.backend,
          ...(seat.focus && { focus: seat.focus }),
        }),
      ),
      workingAgents: own.filter(({ status }) => status === 'running').length,
      pendingApprovals: room.approvals,
      ...repoOf(latest),
      ...(latest && { modelId: latest.model_id }),
      ...(latest?.pr_url && { prUrl: latest.pr_url }),
    };
  });
}
