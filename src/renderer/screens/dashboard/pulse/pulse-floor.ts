/** Who works where in a workspace, and who is free. */

import { compareNames } from '../../../../common/names';
import type { RoomListItem, RoomSeat } from '../../../../common/rooms';
import { roomHref } from '../../../navigation/room-href';
import { sessionGroupOf } from '../sessions/room-list';

export interface PulsePerson {
  userId: string;
  name: string;
  avatarUrl?: string | null;
}

/** One face on the board: a working seat, somebody who is in a room, or somebody who is in none. */
export interface PulseMember {
  id: string;
  /** Empty for somebody who is in no room. */
  href: string;
  name: string;
  userId?: string;
  avatarUrl?: string | null;
  agentLabel?: string;
  backend?: string;
  focus?: string;
  working: boolean;
  needsYou: boolean;
}

/** One live room. */
export interface PulseCluster {
  id: string;
  roomName: string;
  href: string;
  needsYou: boolean;
  workingCount: number;
  availableCount: number;
  members: PulseMember[];
}

interface PulseStats {
  needsYou: number;
  available: number;
  /** People on two or more working seats. */
  load: number;
  people: number;
  liveSessions: number;
}

export interface PulseFloor {
  clusters: PulseCluster[];
  available: PulseMember[];
  stats: PulseStats;
}

export type PulseFilter = 'all' | 'working' | 'needs' | 'available';

const roomNeedsYou = (room: RoomListItem): boolean => sessionGroupOf(room) === 'needs';

const fromWorkingSeat = (room: RoomListItem, seat: RoomSeat): PulseMember => ({
  id: `${room.id}:${seat.agentId}`,
  href: roomHref(room.id),
  name: seat.name || seat.agentLabel,
  userId: seat.userId,
  avatarUrl: seat.avatarUrl,
  agentLabel: seat.agentLabel,
  backend: seat.backend,
  focus: seat.focus || undefined,
  working: true,
  needsYou: roomNeedsYou(room),
});

const emptySlot = (room: RoomListItem, { userId, name, avatarUrl }: PulsePerson): PulseMember => ({
  id: `${room.id}:here:${userId}`,
  href: roomHref(room.id),
  name,
  userId,
  avatarUrl,
  working: false,
  needsYou: roomNeedsYou(room),
});

/** The people who aren't in `taken` yet, each once; they are in it afterwards. */
const newcomers = <Person extends PulsePerson>(people: Person[], taken: Set<string | undefined>): Person[] =>
  people.filter(({ userId }) => userId && !taken.has(userId) && taken.add(userId));

function buildCluster(room: RoomListItem): PulseCluster {
  const working = room.seats.filter((seat) => seat.working).map((seat) => fromWorkingSeat(room, seat));
  const online = room.memberPreview.filter((member) => member.online);
  const present = newcomers(online, new Set(working.map(({ userId }) => userId))).map((one) => emptySlot(room, one));
  const byName = (a: PulseMember, b: PulseMember) => compareNames(a.name, b.name) || compareNames(a.id, b.id);
  return {
    id: room.id,
    roomName: room.name,
    href: roomHref(room.id),
    needsYou: roomNeedsYou(room),
    workingCount: room.seats.filter((seat) => seat.working && !seat.waiting).length,
    availableCount: present.length,
    members: [...working.sort(byName), ...present.sort(byName)],
  };
}

const rankOf = ({ needsYou, workingCount }: PulseCluster) => (needsYou ? 0 : workingCount > 0 ? 1 : 2);

export function buildPulseFloor(rooms: RoomListItem[], people: PulsePerson[] = []): PulseFloor {
  const clusters = rooms
    .filter(({ status }) => status === 'active')
    .map(buildCluster)
    .sort((a, b) => rankOf(a) - rankOf(b) || compareNames(a.roomName, b.roomName));

  const onBoard = new Set<string>();
  /** The working seats of everybody who is in a room. */
  const seatCounts = new Map<string, number>();
  for (const { id, userId, working } of clusters.flatMap(({ members }) => members)) {
    onBoard.add(userId ?? id);
    if (userId) seatCounts.set(userId, (seatCounts.get(userId) ?? 0) + Number(working));
  }
  const available = newcomers(people, onBoard).map(
    ({ userId, name, avatarUrl }): PulseMember => ({
      id: `available:${userId}`,
      href: '',
      name,
      userId,
      avatarUrl,
      working: false,
      needsYou: false,
    }),
  );
  const counts = [...seatCounts.values()];
  return {
    clusters,
    available,
    stats: {
      needsYou: clusters.filter(({ needsYou }) => needsYou).length,
      available: available.length + counts.filter((seats) => seats === 0).length,
      load: counts.filter((seats) => seats >= 2).length,
      people: onBoard.size,
      liveSessions: clusters.length,
    },
  };
}

/** The clusters that a filter leaves, each with the members that it leaves. */
export function filterClusters(clusters: PulseCluster[], filter: PulseFilter): PulseCluster[] {
  if (filter === 'all') return clusters;
  if (filter === 'needs') return clusters.filter(({ needsYou }) => needsYou);
  return clusters
    .map((cluster) => ({
      ...cluster,
      members: cluster.members.filter(({ working }) => working === (filter === 'working')),
    }))
    .filter(({ members }) => members.length > 0);
}

export const railMeta = ({ workingCount, availableCount, needsYou }: PulseCluster): string =>
  `${workingCount} working · ${availableCount} available${needsYou ? ' · needs you' : ''}`;
