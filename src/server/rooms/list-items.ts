import type { AgentAuthMode, AgentRuntime, RoomListItem, RoomSeat } from '../../common/rooms';
import type { AgentBackendKind } from '../../common/worker';
import type { ServerContext } from '../core/app';
import { grouped } from '../core/grouped';
import { pictureUrl } from '../pictures/picture';
import { distinct, repoOf } from './info';
import { peopleOnline } from './people';
import type { RoomRow } from './room';
import { askedBy, asksOf, type SeatRow } from './seat';

interface ListedRoom extends RoomRow {
  org_name: string;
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
  kind: SeatRow['kind'];
  status: string;
  backend: AgentBackendKind;
  runtime: AgentRuntime;
  auth_mode: AgentAuthMode;
  repo_url: string | null;
  repo_path: string | null;
  pr_url: string | null;
  model_id: string;
  focus: string | null;
  asks: SeatRow['asks'];
  /** Who has control of it, else who last gave it work. */
  person_id: string | null;
  asked_id: string;
}

/** An item without what depends on who looks at it. */
export interface SharedItem extends Omit<RoomListItem, 'myCanManage'> {
  /** Whom each agent asks: the others aren't told of it. */
  askedIds: Map<string, string>;
}

const MAX_FACES = 12;

/**
 * These rooms as the list shows them to everybody, in a few statements however many they are. A table that is newly
 * read here needs its trigger in `list-cache.ts`.
 */
export function listItems(ctx: ServerContext, roomIds: string[]): SharedItem[] {
  const { db } = ctx;
  const ids = JSON.stringify(roomIds);
  const rooms = db
    .prepare<[string], ListedRoom>(
      `SELECT r.*, o.name AS org_name
       FROM rooms r JOIN orgs o ON o.id = r.org_id WHERE r.id IN (SELECT value FROM json_each(?))`,
    )
    .all(ids);
  const readByRoom = <Row extends { room_id: string }>(sql: string) =>
    new Map(grouped(db.prepare<[string], Row>(sql).all(ids), ({ room_id }) => room_id));
  const asking = readByRoom<{ room_id: string; agent_id: string }>(
    `SELECT room_id, agent_id FROM approvals WHERE status = 'pending' AND room_id IN (SELECT value FROM json_each(?))`,
  );
  const seats = readByRoom<ListedSeat>(
    `SELECT id, room_id, label, kind, status, backend, runtime, auth_mode, repo_url, repo_path, pr_url, model_id,
       focus, asks, ifnull(driver_id, instructed_by) AS person_id,
       (SELECT ${askedBy('s')} FROM rooms r WHERE r.id = s.room_id) AS asked_id
     FROM seats s WHERE room_id IN (SELECT value FROM json_each(?)) ORDER BY room_id, created_at, rowid`,
  );
  const members = readByRoom<{ room_id: string; person_id: string }>(
    `SELECT room_id, person_id FROM room_members WHERE room_id IN (SELECT value FROM json_each(?))
     ORDER BY room_id, joined_at, person_id`,
  );
  // The same few people are in most rooms.
  const people = new Map<string, ListedPerson & { avatarUrl: string | null }>();
  const named = [...members.values(), ...seats.values()].flat().flatMap(({ person_id }) => person_id ?? []);
  for (const person of db
    .prepare<[string], ListedPerson>(
      'SELECT id, name, picture_id FROM people WHERE id IN (SELECT value FROM json_each(?))',
    )
    .all(JSON.stringify([...new Set(named)]))) {
    people.set(person.id, { ...person, avatarUrl: pictureUrl(ctx, person.picture_id) });
  }
  return rooms.map((room) => {
    const online = peopleOnline(ctx, room.id);
    const own = seats.get(room.id) ?? [];
    const askers = (asking.get(room.id) ?? []).map(({ agent_id }) => agent_id);
    const roster = (members.get(room.id) ?? []).map(({ person_id }) => person_id);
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
      agentRuntimes: distinct(own.map(({ runtime }) => runtime)),
      agentAuthModes: distinct(own.map(({ auth_mode }) => auth_mode)),
      agentBackends: own.map(({ backend }) => backend),
      seats: own.map((seat): RoomSeat => {
        const person = people.get(seat.person_id ?? '');
        return {
          agentId: seat.id,
          agentLabel: seat.label,
          ...(seat.kind && { kind: seat.kind }),
          working: seat.status === 'running',
          ...(askers.includes(seat.id) && { waiting: true }),
          // Who was stopped needs no answer any more.
          ...(seat.status !== 'stopped' && room.status === 'active' && asksOf(seat)),
          ...(person && { userId: person.id, avatarUrl: person.avatarUrl }),
          name: person?.name ?? '',
          backend: seat.backend,
          ...(seat.focus && { focus: seat.focus }),
        };
      }),
      askedIds: new Map(own.map(({ id, asked_id }) => [id, asked_id])),
      workingAgents: own.filter(({ id, status }) => status === 'running' && !askers.includes(id)).length,
      pendingApprovals: askers.length,
      ...repoOf(latest),
      ...(latest && { modelId: latest.model_id }),
      ...(latest?.pr_url && { prUrl: latest.pr_url }),
    };
  });
}
