import type { ServerContext } from '../../core/app';

interface Setting {
  title: string;
  description: string;
  isRequired: boolean;
}

/** Something that a poll has found. */
export interface Item {
  id: string;
  /** Whether it is an event when it is seen for the first time. */
  isNews: boolean;
  /** Where it has one, it is an event again whenever this differs from what was last seen. */
  state?: string;
  payload: Record<string, unknown>;
}

export interface Poll<Place> {
  ctx: ServerContext;
  connectionId: string;
  settings: Record<string, string>;
  /** Null at the first poll, whose items are only noted. */
  place: Place | null;
}

/** A kind of event that this server can ask a service for. */
export interface EventType<Place = unknown> {
  slug: string;
  name: string;
  description: string;
  settings: Record<string, Setting>;
  /** Has every member that its events can have. */
  sample: Record<string, unknown>;
  /** What has come since the place, oldest first, and the place after it. Fails with a sentence. */
  poll(request: Poll<Place>): Promise<{ place: Place; items: Item[] }>;
}

/** Of one poll: a server that was off for a year doesn't read all that came meanwhile. */
export const MAX_PAGES = 20;

/** Leaves room for the other members in what an agent is given. */
const MAX_DESCRIPTION = 16_000;

/** An event's members, without those that the service left empty. */
export function payloadOf({ description, ...others }: Record<string, unknown> & { description?: string | null }) {
  const members = Object.entries({ ...others, description: description?.slice(0, MAX_DESCRIPTION) });
  return Object.fromEntries(members.filter(([, value]) => value !== undefined && value !== null));
}

/** For services that are asked by time. */
export interface TimePlace {
  firstLookAt: number;
  lastLookAt: number;
}

/** Entries turn up late. */
const OVERLAP_MS = 10 * 60_000;

/** From when to ask now, and the place after that. */
export function timeSpan(before: TimePlace | null): { since: number; place: TimePlace } {
  const now = Date.now();
  return {
    since: (before?.lastLookAt ?? now) - OVERLAP_MS,
    place: { firstLookAt: before?.firstLookAt ?? now, lastLookAt: now },
  };
}
