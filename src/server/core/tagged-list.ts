import type { FastifyInstance, FastifyReply } from 'fastify';
import { LIST_CHANGES } from '../../common/list-changes';
import { TaggedJson } from './tagged-json';

/** One record of a list. */
export interface ListEntry {
  id: string;
  /** Changes whenever the record does. */
  version: string;
  json: Buffer;
  /** Whether a list that is remembered answers for its text. */
  isCounted?: true;
}

type Sent = Pick<ListEntry, 'id' | 'version'>[];

/** What was sent under which tag, the latest used last. Shorter lists are sent whole. */
interface Memory {
  lists: Map<string, { list: Sent; size: number }>;
  size: number;
}

const memories = new WeakMap<FastifyInstance, Memory>();
const MIN_ENTRIES = 4;
/** What an entry takes in each list that holds it. */
const PLACE_BYTES = 8;
/**
 * In places of a list. While hundreds of windows poll, each gets a list of its own every few seconds, and has to find it
 * here the next time.
 */
const MAX_SIZE = 16_000_000;
/** What an entry takes that no other list shares, without its text. */
const OWN_ENTRY = 16;
/** What a list takes beside its entries. */
const OWN_LIST = 50;

/** Lists share most of their entries, so the first one with an entry counts what that takes. */
function sizeOf(entries: ListEntry[]): number {
  let size = entries.length;
  for (const entry of entries) {
    if (entry.isCounted) continue;
    entry.isCounted = true;
    size += OWN_ENTRY + entry.json.length / PLACE_BYTES;
  }
  return size;
}

function memoryOf(server: FastifyInstance): Memory {
  let memory = memories.get(server);
  if (!memory) {
    memory = { lists: new Map(), size: 0 };
    memories.set(server, memory);
  }
  return memory;
}

function forget(memory: Memory, tag: string): void {
  memory.size -= memory.lists.get(tag)?.size ?? 0;
  memory.lists.delete(tag);
}

function remember(memory: Memory, tag: string, list: Sent, size: number): void {
  forget(memory, tag);
  if (list.length < MIN_ENTRIES) return;
  memory.lists.set(tag, { list, size });
  memory.size += size;
  for (const old of memory.lists.keys()) {
    if (memory.size + memory.lists.size * OWN_LIST <= MAX_SIZE) break;
    forget(memory, old);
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

const isSame = (one: Sent[number] | undefined, other: Sent[number] | undefined) =>
  one === other || (one?.id === other?.id && one?.version === other?.version);

/** What turns the one list into the other; null where that would be no less than the list. */
function changesBetween(before: Sent, now: ListEntry[]): Buffer | null {
  // Most changes stand close together, and both ends are as they were.
  const shorter = Math.min(before.length, now.length);
  let start = 0;
  while (start < shorter && isSame(before[start], now[start])) start++;
  let end = 0;
  while (end < shorter - start && isSame(before.at(-1 - end), now.at(-1 - end))) end++;
  const old = before.slice(start, before.length - end);
  const fresh = now.slice(start, now.length - end);

  const places = new Map(old.map(({ id }, place) => [id, place]));
  const ids = new Set(fresh.map(({ id }) => id));
  const gone = old.filter(({ id }) => !ids.has(id)).map(({ id }) => id);
  const changed: [at: number, entry: ListEntry][] = [];
  const stay: { id: string; at: number; place: number }[] = [];
  for (const [index, entry] of fresh.entries()) {
    const [at, place] = [start + index, places.get(entry.id)];
    if (place !== undefined && old[place]!.version === entry.version) stay.push({ id: entry.id, at, place });
    else changed.push([at, entry]);
  }
  if (changed.length > now.length / 2) return null;

  // Of those that stay most keep their order, and the others have moved.
  const keep = longestRise(stay.map(({ place }) => place));
  const moved = stay.filter((_, index) => !keep.has(index)).map(({ id, at }) => [at, id]);
  if (moved.length > now.length / 2) return null;

  const pieces: Uint8Array[] = [Buffer.from(`${JSON.stringify({ gone, moved }).slice(0, -1)},"changed":[`)];
  for (const [index, [at, entry]] of changed.entries()) {
    pieces.push(Buffer.from(`${index > 0 ? ',' : ''}[${at},`), entry.json, Buffer.from(']'));
  }
  return Buffer.concat([...pieces, Buffer.from(']}')]);
}

const [OPENING, COMMA, CLOSING] = ['[', ',', ']'].map((sign) => Buffer.from(sign)) as [Buffer, Buffer, Buffer];

const asJson = (entries: ListEntry[]) =>
  Buffer.concat([OPENING, ...entries.flatMap(({ json }, index) => (index > 0 ? [COMMA, json] : [json])), CLOSING]);

/** A long list for polls. Whoever has an earlier one, and can put them together, gets only what changed since. */
export class TaggedList<T> extends TaggedJson<T> {
  constructor(
    tag: string,
    /** The same objects as the last time, where there is no `whole`. */
    private readonly entries: () => ListEntry[],
    /** The answer where it is there as a whole. The entries are parts of it, and made anew each time. */
    private readonly whole?: Buffer,
  ) {
    super(tag, () => whole ?? asJson(entries()));
  }

  override send(reply: FastifyReply): FastifyReply {
    const asked = `${reply.request.headers['if-none-match'] ?? ''}`;
    if (!asked.includes(`"${LIST_CHANGES}"`)) return super.send(reply);
    const memory = memoryOf(reply.server);
    const isKnown = this.isIn(asked);
    const held = memory.lists.get(this.tag);
    if (isKnown && held) {
      // It stays for as long as somebody asks with it.
      remember(memory, this.tag, held.list, held.size);
      return super.send(reply);
    }

    const known = [...asked.matchAll(/"([^"]+)"/g)].map(([, tag]) => memory.lists.get(tag!)).find(Boolean);
    const entries = this.entries();
    // Parts would hold on to the whole.
    const list = this.whole ? entries.map(({ id, version }) => ({ id, version })) : entries;
    remember(memory, this.tag, list, this.whole ? entries.length * OWN_ENTRY : sizeOf(entries));
    const changes = isKnown || !known ? null : changesBetween(known.list, entries);
    if (!changes) return super.send(reply);
    return this.mark(reply).status(226).type('application/json; charset=utf-8').send(changes);
  }
}
