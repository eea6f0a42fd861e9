import type { FastifyInstance, FastifyReply } from 'fastify';
import { LIST_CHANGES } from '../../common/list-changes';
import { TaggedJson } from './tagged-json';

/** One record of a list. */
export interface ListEntry {
  id: string;
  /** Changes whenever the record does. */
  version: string;
  json: Buffer;
}

type Sent = Pick<ListEntry, 'id' | 'version'>[];

/** What was sent under which tag, the latest last. Shorter lists are sent whole. */
const sentBy = new WeakMap<FastifyInstance, Map<string, Sent>>();
const MIN_ENTRIES = 50;
const MAX_ENTRIES = 500_000;

function sentIn(server: FastifyInstance): Map<string, Sent> {
  let sent = sentBy.get(server);
  if (!sent) {
    sent = new Map();
    sentBy.set(server, sent);
  }
  return sent;
}

function remember(sent: Map<string, Sent>, tag: string, list: Sent): void {
  sent.delete(tag);
  if (list.length < MIN_ENTRIES) return;
  sent.set(tag, list);
  let held = 0;
  for (const each of sent.values()) held += each.length;
  for (const [old, { length }] of sent) {
    if (held <= MAX_ENTRIES) break;
    sent.delete(old);
    held -= length;
  }
}

/** Which of the numbers make up the longest sequence that rises. */
function longestRise(numbers: number[]): Set<number> {
  /** The last index of the best sequence of each length. */
  const ends: number[] = [];
  const before: (number | undefined)[] = [];
  for (const [index, number] of numbers.entries()) {
    let [low, high] = [0, ends.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if (numbers[ends[middle]!]! < number) low = middle + 1;
      else high = middle;
    }
    before.push(ends[low - 1]);
    ends[low] = index;
  }
  const rise = new Set<number>();
  for (let index = ends.at(-1); index !== undefined; index = before[index]) rise.add(index);
  return rise;
}

/** What turns the one list into the other; null where that would be no less than the list. */
function changesBetween(before: Sent, now: ListEntry[]): Buffer | null {
  const versions = new Map(before.map(({ id, version }) => [id, version]));
  const ids = new Set(now.map(({ id }) => id));
  const gone = before.filter(({ id }) => !ids.has(id)).map(({ id }) => id);
  const isSame = ({ id, version }: ListEntry) => versions.get(id) === version;
  const changed = now.flatMap((entry, at) => (isSame(entry) ? [] : [{ at, entry }]));
  if (changed.length > now.length / 2) return null;

  // Of those that stay most keep their order, and the others have moved.
  const places = new Map(before.map(({ id }, place) => [id, place]));
  const isChanged = new Set(changed.map(({ entry }) => entry.id));
  const stay = now.flatMap(({ id }, at) => (isChanged.has(id) ? [] : [{ id, at, place: places.get(id)! }]));
  const keep = longestRise(stay.map(({ place }) => place));
  const moved = stay.filter((_, index) => !keep.has(index)).map(({ id, at }) => [at, id]);
  if (moved.length > now.length / 2) return null;

  const pieces: Uint8Array[] = [Buffer.from(`${JSON.stringify({ gone, moved }).slice(0, -1)},"changed":[`)];
  for (const [index, { at, entry }] of changed.entries()) {
    pieces.push(Buffer.from(`${index > 0 ? ',' : ''}[${at},`), entry.json, Buffer.from(']'));
  }
  return Buffer.concat([...pieces, Buffer.from(']}')]);
}

const COMMA = Buffer.from(',');

/** A long list for polls. Whoever has an earlier one, and can put them together, gets only what changed since. */
export class TaggedList<T> extends TaggedJson<T> {
  private read: ListEntry[] | undefined;

  constructor(
    tag: string,
    private readonly entries: () => ListEntry[],
    /** What the list stands in. */
    [opening, closing]: [string, string] = ['[', ']'],
  ) {
    super(tag, () => {
      const pieces: Uint8Array[] = [Buffer.from(opening)];
      for (const { json } of this.readEntries()) {
        if (pieces.length > 1) pieces.push(COMMA);
        pieces.push(json);
      }
      return Buffer.concat([...pieces, Buffer.from(closing)]);
    });
  }

  private readEntries(): ListEntry[] {
    this.read ??= this.entries();
    return this.read;
  }

  override send(reply: FastifyReply): FastifyReply {
    const asked = `${reply.request.headers['if-none-match'] ?? ''}`;
    if (this.isIn(asked) || !asked.includes(`"${LIST_CHANGES}"`)) return super.send(reply);
    const sent = sentIn(reply.server);
    const known = [...asked.matchAll(/"([^"]+)"/g)].map(([, tag]) => sent.get(tag!)).find(Boolean);
    const entries = this.readEntries();
    remember(
      sent,
      this.tag,
      entries.map(({ id, version }) => ({ id, version })),
    );
    const changes = known && changesBetween(known, entries);
    if (!changes) return super.send(reply);
    return this.mark(reply).status(226).type('application/json; charset=utf-8').send(changes);
  }
}
