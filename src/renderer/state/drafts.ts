/**
 * The life of a text. From its first letter it lies in the draft of its place, with all that is chosen beside it: in each
 * pause `useDraft` stores both for all windows, and the host has each letter at once. When it is sent, the draft is empty,
 * and `holdSent` keeps the text until the answer, as messages with ids of their own. Refused or lost, it returns in front of
 * what was typed since, and of each choice the stricter one holds. If it may have arrived, the server is asked for those ids,
 * and it goes once they are there. A text that is saved instead never replaces unseen what others have saved meanwhile. When
 * its place goes, it moves to another one, or `LeftBehind` shows it.
 */
import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { UnsentText } from '../../common/desktop';
import { type EditedFrom, fingerprint, fingerprintsOf } from '../../common/fingerprint';
import { batchOf, messageIdIn } from '../../common/message-id';
import { desktop } from '../api/platform';
import { holdPage } from '../lib/leaving';
import { parseRecord, readStoredRecord, removeStored, storedKeys, tryWriteStored } from '../lib/page-storage';
import { typedSince } from '../lib/typed-since';
import { useAuth } from './auth';

/**
 * What people have written and not yet sent or saved. It belongs to a person and a place, lies in the storage that all
 * windows share, and stays there until it is sent, saved or discarded. Passwords, keys and tokens never come here.
 */
interface Entry {
  /** Only what differs from what the place holds by itself. */
  fields: Record<string, unknown>;
  /** What these fields held when the person began to change them. */
  from: EditedFrom;
  /** When it was last changed. */
  at: number;
  /** Its turn among all that was begun in this page; 0 for what was here before, or comes from another window. */
  begun: number;
  /** When the person last typed there; 0 if all of it is the app's doing. */
  typedAt: number;
  returned?: Returned[];
  /** What the thing is called in which it was written, for when that is gone. */
  name?: string;
}

/** What the app has put beside a text. The person may be writing on in another window, which hasn't heard of it. */
interface Returned {
  id: string;
  at: number;
  written: Written;
  /** It was written later than what stood there, so it goes behind that. */
  isLater?: boolean;
}

const PREFIX = 'nuvra:draft:';
/** In a pause of typing, as a long text takes time to store; but nobody loses more than the last second. */
const PAUSE_MS = 300;
const LONGEST_MS = 1000;
/**
 * The host has each letter at once, since the browser takes another second until it is on the disk, and may be killed
 * before. A text of more characters than this it gets when that is stored.
 */
const LONG_TEXT = 20_000;
/** Where storage is full, older ones make room. */
const OLD_MS = 30 * 24 * 60 * 60_000;
/** By then each window has heard of what has come back in another. */
const HEARD_MS = 60_000;
/** The host forgets after a minute. What is on its way may be so for as long as the server is away, and lies nowhere else. */
const RETELL_MS = 30_000;

const entries = new Map<string, Entry | null>();
/** What is called how, by the beginning of its places, such as "issue:7". */
const names = new Map<string, string>();
const listeners = new Set<() => void>();
/** Since when a change waits to be stored. */
const unsaved = new Map<string, number>();
/** Too long for the storage: they last as long as the page, whose person is asked before it closes. */
const unstorable = new Map<string, () => void>();
let saving: ReturnType<typeof setTimeout> | undefined;
let turns = 0;

/** Changes that the host doesn't know yet. */
const untold = new Set<string>();
/** How long each place's text was when the host last got it. */
const lengths = new Map<string, number>();
/** What was sent from a place and may still come back there. */
const onTheirWay = new Map<string, Written[]>();

/** When this window last wrote a place to the storage, until the person turns to another window. */
const wroteAt = new Map<string, number>();
/** The ids of returned texts that have been sent or discarded in this window since. */
const over = new Set<string>();

function load(key: string): Entry | null {
  return readEntry(readStoredRecord(PREFIX + key));
}

function readEntry(record: Record<string, unknown> | null): Entry | null {
  const { fields, from, at, typedAt, returned, name } = record ?? {};
  if (typeof fields !== 'object' || fields === null || typeof from !== 'object' || from === null) return null;
  const rest = {
    begun: 0,
    typedAt: Number(typedAt) || 0,
    ...(Array.isArray(returned) && { returned }),
    ...(typeof name === 'string' && { name }),
  };
  return { fields: { ...fields }, from: { ...from }, at: Number(at) || 0, ...rest };
}

function entryOf(key: string): Entry | null {
  let entry = entries.get(key);
  if (entry === undefined) {
    entry = load(key);
    entries.set(key, entry);
  }
  return entry;
}

/** Removes the oldest ones until there is room for `text`. */
function writeInPlaceOfOld(key: string, text: string): boolean {
  const old = storedKeys(PREFIX)
    .map((stored) => ({ stored, at: Number(readStoredRecord(stored)?.at) || 0 }))
    .filter(({ stored, at }) => stored !== key && at < Date.now() - OLD_MS)
    .sort((a, b) => a.at - b.at);
  return old.some(({ stored }) => {
    removeStored(stored);
    return tryWriteStored(key, text);
  });
}

/** The settings of a connected tool may ask for one. */
const SECRET = /passw|secret|token|credential|authorization|(api|access|private|signing)[-_ ]?key/i;
const withoutSecrets = (name: string, value: unknown) =>
  SECRET.test(name) && typeof value === 'string' ? undefined : value;

/** Whoever isn't signed in could be anybody in the next window. */
const isNobodys = (key: string) => key.startsWith(':');

function recordOf(entry: Entry): string {
  const { fields, from, at, typedAt, name } = entry;
  const returned = lately(entry);
  return JSON.stringify({ fields, from, at, typedAt, name, ...(returned.length > 0 && { returned }) }, withoutSecrets);
}

/** What its writer is to find there if this window is gone: also what is on its way. */
function leftAt(key: string): Entry | null {
  const entry = entryOf(key);
  const sent = onTheirWay.get(key);
  if (!sent) return entry;
  const fields = sent.reduceRight<Written>(
    (now, written) => ('text' in written ? putInFront(written, now) : Object.assign({}, written, now)),
    entry?.fields ?? {},
  );
  return { from: {}, begun: 0, typedAt: 0, ...entry, fields, at: Date.now() };
}

/** `stored` is what goes to the storage now, since a long text takes time to write out. */
function tellHost(key: string, stored?: string): void {
  untold.delete(key);
  if (isNobodys(key)) return;
  const left = leftAt(key);
  const isStored = stored !== undefined && left === entryOf(key);
  const record = isStored ? stored : left ? recordOf(left) : JSON.stringify({ at: Date.now() });
  lengths.set(key, record.length);
  desktop.keepUnsent(key, record);
}

/** Takes back what the browser hadn't stored yet when it ended. */
export function recoverDrafts(unsent: readonly UnsentText[] = []): void {
  for (const [key, record] of unsent) {
    const kept = parseRecord(record);
    const stored = readStoredRecord(PREFIX + key);
    const entry = readEntry(kept);
    if (!(entry || stored) || Number(kept?.at) < (Number(stored?.at) || 0) || isSame(kept, stored)) continue;
    entries.set(key, entry);
    unsaved.set(key, Date.now());
    untold.add(key);
  }
  save();
}

/**
 * Call it when something was sent that may still be refused, and the answer once that is known: if the window is gone by
 * then, its writer finds it where it was written.
 */
export function holdSent<T extends object>(key: string, written: T): () => void {
  const sent = written as Written;
  onTheirWay.set(key, [...(onTheirWay.get(key) ?? []), sent]);
  tellHost(key);
  const retelling = setInterval(() => tellHost(key), RETELL_MS);
  return () => {
    clearInterval(retelling);
    const left = (onTheirWay.get(key) ?? []).filter((other) => other !== sent);
    if (left.length > 0) onTheirWay.set(key, left);
    else onTheirWay.delete(key);
    tellHost(key);
  };
}

function save(): void {
  clearTimeout(saving);
  for (const key of unsaved.keys()) {
    if (isNobodys(key)) continue;
    const entry = entryOf(key);
    const text = entry ? recordOf(entry) : undefined;
    if (untold.has(key)) tellHost(key, text);
    wroteAt.set(key, Date.now());
    unstorable.get(key)?.();
    unstorable.delete(key);
    if (text === undefined) {
      removeStored(PREFIX + key);
      continue;
    }
    if (tryWriteStored(PREFIX + key, text) || writeInPlaceOfOld(PREFIX + key, text)) continue;
    unstorable.set(
      key,
      holdPage({ lost: 'A text that you are writing is too long to be kept. Send or save it first.' }),
    );
  }
  unsaved.clear();
}
// In another window the person finds what they have just typed in this one.
window.addEventListener('blur', () => {
  save();
  wroteAt.clear();
});
/** No timer runs any more. */
let isEnding = false;
window.addEventListener('pagehide', () => {
  isEnding = true;
  save();
});
window.addEventListener('pageshow', () => {
  isEnding = false;
});

const notify = () => {
  for (const listener of listeners) listener();
};

function setEntry(key: string, entry: Entry | null): void {
  if (!entry) for (const { id } of entries.get(key)?.returned ?? []) over.add(id);
  const thing = key.split(':', 3).slice(1).join(':');
  entries.set(key, entry && { ...entry, name: names.get(thing) ?? entry.name ?? entries.get(key)?.name });
  const now = Date.now();
  const since = unsaved.get(key) ?? now;
  unsaved.set(key, since);
  untold.add(key);
  // What was sent must not come back, whatever happens next.
  if (!entry || isEnding) save();
  else {
    clearTimeout(saving);
    saving = setTimeout(save, Math.min(PAUSE_MS, Math.max(0, since + LONGEST_MS - now)));
    if ((lengths.get(key) ?? 0) < LONG_TEXT) tellHost(key);
  }
  notify();
}

/** Nobody types here now, so that a pause would only let the other windows go on without it. */
function storeNow(key: string, entry: Entry): void {
  setEntry(key, entry);
  save();
}

window.addEventListener('storage', ({ key, newValue }) => {
  if (key !== null && !key.startsWith(PREFIX)) return;
  const changed = key === null ? [...entries.keys()] : [key.slice(PREFIX.length)];
  for (const each of changed) {
    const both = key === null ? null : withReturned(each, readEntry(parseRecord(newValue)));
    if (both) storeNow(each, both);
    else if (!unsaved.has(each)) entries.delete(each);
  }
  notify();
});

export const subscribeToDrafts = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

function isSame(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b || Array.isArray(a) !== Array.isArray(b)) return false;
  const [one, other] = [a, b] as Record<string, unknown>[];
  const fields = Object.keys(one!);
  return fields.length === Object.keys(other!).length && fields.every((field) => isSame(one![field], other![field]));
}

/**
 * A text with what belongs to it: lists, such as its files, and choices, of which the stricter one is truthy. An item with a
 * `start` belongs to that place of the text.
 */
type Written = Record<string, unknown>;
type Item = { start?: number } | null;

const textIn = ({ text }: Written): string => (typeof text === 'string' ? text : '');
const listIn = (written: Written, list: string): Item[] => (Array.isArray(written[list]) ? written[list] : []);
const isIn = (items: Item[], item: Item) => items.some((other) => isSame(item, other));
const besideText = (...all: Written[]) => [...new Set(all.flatMap(Object.keys))].filter((name) => name !== 'text');

/** Puts what was written before in front of what is written now. A choice that either was made for holds for both. */
export function putInFront<T extends object>(before: T, now: T): T {
  const [first, then] = [before as Written, now as Written];
  const text = textIn(first) && textIn(then) ? `${textIn(first)}\n\n` : textIn(first);
  const others = besideText(first, then).map((name) => {
    if (!Array.isArray(first[name] ?? then[name])) return [name, then[name] || first[name]];
    const later = listIn(then, name);
    const earlier = listIn(first, name).filter((item) => item?.start !== undefined || !isIn(later, item));
    const moved = later.map((item) =>
      item?.start === undefined ? item : { ...item, start: item.start + text.length },
    );
    return [name, [...earlier, ...moved]];
  });
  return { ...Object.fromEntries(others), text: text + textIn(then) };
}

const lately = (entry: Entry | null): Returned[] =>
  (entry?.returned ?? []).filter(({ at }) => at > Date.now() - HEARD_MS);

const putBeside = ({ written, isLater }: Returned, fields: Written): Written =>
  isLater ? putInFront(fields, written) : putInFront(written, fields);

const putAllBeside = (returned: Returned[], entry: Entry): Entry => ({
  ...entry,
  fields: returned.reduceRight((fields, each) => putBeside(each, fields), entry.fields),
  returned: [...returned, ...lately(entry)],
});

/**
 * What this window holds and what another one has just stored, in one, where either knows nothing of a text that the other
 * has got back, or of the last letters. Null when it is all in what was stored.
 */
function withReturned(key: string, theirs: Entry | null): Entry | null {
  const mine = entries.get(key);
  // Nobody looks at it here.
  if (mine === undefined) return null;
  const isWriting = unsaved.has(key) || Date.now() - (wroteAt.get(key) ?? 0) < LONGEST_MS;
  const isNewer = isWriting && mine !== null && theirs !== null && mine.typedAt > theirs.typedAt;
  const missingIn = (other: Entry | null, entry: Entry | null) =>
    lately(entry).filter(({ id }) => !over.has(id) && !other?.returned?.some((known) => known.id === id));
  const [here, there] = [missingIn(theirs, mine), missingIn(mine, theirs)];
  if (theirs && here.length > 0 && !isNewer) return putAllBeside(here, theirs);
  if (!isWriting || (there.length === 0 && !isNewer)) return null;
  return putAllBeside(there, mine ?? { fields: {}, from: {}, at: Date.now(), begun: ++turns, typedAt: 0 });
}

/** An earlier version of the app may have stored another kind of value there. */
const fits = (value: unknown, example: unknown) =>
  example === null ||
  example === undefined ||
  // None chosen.
  (value === null && typeof example !== 'object') ||
  (typeof value === typeof example && Array.isArray(value) === Array.isArray(example));

/** The fields that differ from `start` now, which others may have changed since. */
function changedFields<T extends object>(entry: Entry | null, start: T): Partial<T> | null {
  const changed = Object.entries(entry?.fields ?? {}).filter(([field, value]) => {
    const before = start[field as keyof T];
    return field in start && fits(value, before) && !isSame(value, before);
  });
  return changed.length > 0 ? (Object.fromEntries(changed) as Partial<T>) : null;
}

function textOf<T extends object>(entry: Entry | null, start: T): T {
  const changed = changedFields(entry, start);
  return changed ? { ...start, ...changed } : start;
}

/** Of long texts, which are looked at with each key. */
const fingerprints = new WeakMap<object, EditedFrom>();

function fingerprintIn<T extends object>(start: T, field: string): string {
  const known = fingerprints.get(start) ?? {};
  fingerprints.set(start, known);
  known[field] ??= fingerprint(start[field as keyof T]);
  return known[field];
}

/** Whether others have saved something else in a field that the person has changed. */
const isReplaced = <T extends object>(entry: Entry | null, start: T): boolean =>
  Object.keys(changedFields(entry, start) ?? {}).some((field) => {
    const before = entry!.from[field];
    return before !== undefined && fingerprintIn(start, field) !== before;
  });

/** What somebody has written at a place, where `start` is what it holds by itself. */
export const getDraft = <T extends object>(key: string, start: T): T => textOf(entryOf(key), start);

export const changeDraft = <T extends object>(key: string, start: T, change: Partial<T>): void =>
  write(key, start, change, { typedAt: Date.now(), returned: entryOf(key)?.returned });

function write<T extends object>(
  key: string,
  start: T,
  change: Partial<T>,
  origin: Pick<Entry, 'typedAt' | 'returned'>,
): void {
  const entry = entryOf(key);
  const fields = { ...entry?.fields };
  const from = { ...entry?.from };
  for (const [field, value] of Object.entries(change)) {
    const before = start[field as keyof T];
    if (isSame(value, before)) {
      delete fields[field];
      delete from[field];
    } else {
      fields[field] = value;
      from[field] ??= fingerprintIn(start, field);
    }
  }
  if (isSame(fields, entry?.fields ?? {})) return;
  const isEmpty = Object.keys(fields).length === 0;
  // What was chosen before the first letter is no text that one finds again.
  const begins = textIn(change as Written) !== '' && textIn(getDraft(key, start) as Written) === '';
  const begun = entry && !begins ? entry.begun : ++turns;
  setEntry(key, isEmpty ? null : { fields, from, at: Date.now(), begun, ...origin });
}

function putBack<T extends object>(key: string, start: T, returned: Returned, typedAt = 0): void {
  const entry = entryOf(key);
  over.delete(returned.id);
  write(key, start, putBeside(returned, getDraft(key, start) as Written) as T, {
    typedAt: Math.max(typedAt, entry?.typedAt ?? 0),
    returned: [returned, ...lately(entry)],
  });
  save();
}

/**
 * Puts what comes back, such as a refused message, in front of what the person writes there, in whichever window. What
 * several windows bring back by themselves needs an `id` in which they agree, or it would be there once for each.
 */
export function returnToDraft<T extends object>(key: string, start: T, written: T, id?: string): void {
  if (id && isSame(entryOf(key)?.returned?.find((known) => known.id === id)?.written, written)) return;
  putBack(key, start, { id: id ?? crypto.randomUUID(), at: Date.now(), written: written as Written });
}

/**
 * Hands on what was written at a place that only stood in for another, behind what stands there. Each window does it by
 * itself, and may not know the last letters that were typed in another.
 */
export function appendDraft<T extends object>(from: string, to: string, start: T): void {
  const { typedAt = 0 } = entryOf(from) ?? {};
  const there = entryOf(to);
  const isThere = lately(there).some(({ id }) => id === from) && typedAt <= there!.typedAt;
  const written = getDraft(from, start) as Written;
  if (!isThere) putBack(to, start, { id: from, at: Date.now(), written, isLater: true }, typedAt);
  setEntry(from, null);
}

type Rest = (now: unknown, sent: unknown) => unknown;

const typedOn: Rest = (now, sent) => {
  if (typeof now === 'string' && typeof sent === 'string') return typedSince(now, sent) || undefined;
  return isSame(now, sent) ? undefined : now;
};
const changedOn: Rest = (now, saved) => (isSame(now, saved) ? undefined : now);

/**
 * What is left at a place once `sent` has gone out: all that was written since, and `rest` says what that is. It goes on
 * from what the place holds now, where the caller knows that.
 */
function leftBy<T extends object>(
  key: string,
  start: T,
  sent: Partial<T>,
  rest: Rest,
  held: Partial<T> = {},
): Entry | null {
  const entry = entryOf(key);
  const now = { ...entry?.fields, ...(getDraft(key, start) as Entry['fields']) };
  const fields = Object.entries(now).flatMap(([field, value]): [string, unknown][] => {
    const left = field in sent ? rest(value, sent[field as keyof T]) : entry?.fields[field];
    return left === undefined ? [] : [[field, left]];
  });
  if (fields.length === 0) return null;
  const { at = Date.now(), begun = ++turns, typedAt = at } = entry ?? {};
  const from = Object.fromEntries(
    fields.flatMap(([field]) => {
      const begunFrom = field in held ? fingerprint(held[field as keyof T]) : field in sent ? null : entry?.from[field];
      return begunFrom ? [[field, begunFrom]] : [];
    }),
  );
  return { fields: Object.fromEntries(fields), from, at, begun, typedAt };
}

/** Tells whether nothing is left. */
function takeSent(key: string, left: Entry | null): boolean {
  if (entryOf(key) || left) setEntry(key, left);
  return !left;
}

/** Messages that a text went out as, of which nobody knows whether they have arrived. It lies in a note beside that text. */
export interface SentText {
  ids: readonly string[];
  written: object;
  /** The server hasn't all of them. */
  isMissing?: true;
}

export interface SentNote {
  sent?: SentText;
}

const notesIn = (entry: Entry | null) => listIn(entry?.fields ?? {}, 'notes') as SentNote[];

/**
 * Gives ids to messages that go out together. What goes out again as it was, beside the notes of the last time, keeps its
 * id: then it arrives once, whatever became of it.
 */
export function idsFor(messages: readonly unknown[], notes: readonly SentNote[]): string[] {
  const idsIn = (batch: string) => messages.map((message) => messageIdIn(batch, message));
  const former = notes.flatMap(({ sent }) => sent?.ids ?? []);
  const again = former[0] ? idsIn(batchOf(former[0])) : [];
  return again.some((id) => former.includes(id)) ? again : idsIn(crypto.randomUUID());
}

/** The ids to ask the server for, with a blank between them: of this person's texts, as it knows nobody else's. */
export function useIdsInDoubt(): string {
  const mine = useDraftKey('');
  return useSyncExternalStore(subscribeToDrafts, () =>
    [...entries]
      .flatMap(([key, entry]) => (key.startsWith(mine) ? notesIn(entry) : []))
      .flatMap(({ sent }) => (sent && !sent.isMissing ? sent.ids : []))
      .join(' '),
  );
}

/** What was written beside a text that has arrived after all; null when that is nothing. */
function writtenSince(now: Written, sent: Written): Written | null {
  const own = textIn(sent);
  const front = own === '' || own === textIn(now) ? own : `${own}\n\n`;
  // It was rewritten, which makes it another text.
  const isOther = !textIn(now).startsWith(front);
  const end = isOther ? 0 : front.length;
  const text = textIn(now).slice(end);
  const left = Object.entries(now).flatMap(([name, value]): [string, unknown][] => {
    if (isOther && name !== 'notes') return [[name, value]];
    // A choice for both still holds; what was handed on is.
    if (!Array.isArray(value)) return typeof value === 'object' && isSame(value, sent[name]) ? [] : [[name, value]];
    const items = listIn(now, name).flatMap((item) => {
      if (item?.start === undefined) return isIn(listIn(sent, name), item) ? [] : [item];
      return item.start < end ? [] : [{ ...item, start: item.start - end }];
    });
    return [[name, items]];
  });
  const isLeft =
    text !== '' || left.some(([name, value]) => name !== 'notes' && Array.isArray(value) && value.length > 0);
  return isLeft ? { ...Object.fromEntries(left), text } : null;
}

/** Takes the server's answer to `asked`: a text goes once each message that it went out as was found. */
export function settleDoubts(found: readonly string[], asked: readonly string[]): void {
  for (const [key, entry] of [...entries]) {
    for (const note of notesIn(entry)) {
      const { fields } = entryOf(key) ?? {};
      const { sent } = note;
      if (!fields || !sent?.ids.every((id) => asked.includes(id))) continue;
      const missing = { ...note, sent: { ...sent, isMissing: true } };
      const notes = listIn(fields, 'notes').map((each) => (isSame(each, note) ? missing : each));
      const left = sent.ids.every((id) => found.includes(id))
        ? writtenSince(fields, { ...sent.written, notes: [note] })
        : { ...fields, notes };
      setEntry(key, left && { ...entry!, fields: left });
    }
  }
}

export interface Draft<T> {
  /** As the person has it on screen. */
  value: T;
  change: (change: Partial<T> | ((now: T) => Partial<T>)) => void;
  isUnsent: boolean;
  /** Since when it lies here, for a text that the person finds again rather than writes now: "Discard" stands beside it. */
  foundFrom: number | null;
  /** Somebody has saved another text since this one was begun. Nothing may replace it before the person has seen that. */
  isOutdated: boolean;
  /** They have, and want their own. */
  overrule: () => void;
  /** What the person has changed, and whether that is outdated, where the place has come to hold `start`. */
  over(start: T): { changed: Partial<T>; isOutdated: boolean };
  /** It went out as a message: only what was typed on stays. Tells whether nothing is left. */
  sent: (value: Partial<T>) => boolean;
  /**
   * It was saved or has become a new thing, and the answer says what the place now holds. What was changed since stays
   * whole. Tells whether nothing is left.
   */
  saved: (value: Partial<T>, held?: Partial<T>) => boolean;
  /** The same, where another window has saved it and stores what is left. */
  savedElsewhere: (value: Partial<T>, held: Partial<T>) => void;
  /** The answer brings it back. */
  discard: () => () => void;
  /** What is left belongs to another place by now, which holds `start`. */
  moveTo: <P extends object>(place: string, start: P) => void;
}

/** For a single text. */
export const NO_TEXT = { text: '' };

/** Names what this person writes at `place`. */
export const useDraftKey = (place: string): string => `${useAuth().user?.id ?? ''}:${place}`;

/** Hands on what was written at a place that is gone, unless somebody has begun another text where it goes. */
export function moveDraft(from: string, to: string): boolean {
  const entry = entryOf(from);
  if (!entry || entryOf(to)) return false;
  setEntry(to, { ...entry, from: {} });
  setEntry(from, null);
  return true;
}

/** Choices and ids hold no blank, and are ASCII: some languages write without blanks. */
const hasWords = (value: unknown, field = ''): boolean =>
  typeof value === 'string'
    ? /\S\s+\S|[^\s!-~]/.test(value) || (field === 'text' && value.trim() !== '')
    : typeof value === 'object' &&
      value !== null &&
      Object.entries(value).some(([name, inner]) => hasWords(inner, name));

/** Without the app's sentences about it, and what others have said: a quote, or a post that is handed on. */
const ownWords = ({ notes: _, quotes: __, handoff: ___, ...own }: Written = {}): Written => own;

/** Where somebody has written something, among the places whose names begin like this. */
export function writtenBelow(key: string): string[] {
  const stored = storedKeys(PREFIX + key).map((name) => name.slice(PREFIX.length));
  return [...new Set([...entries.keys(), ...stored])].filter(
    (at) => at.startsWith(key) && hasWords(ownWords(entryOf(at)?.fields)),
  );
}

/** Has what is written in a thing, such as "issue:7", keep its name. */
export function useDraftName(thing: string, name: string | undefined): void {
  useEffect(() => {
    if (name) names.set(thing, name);
  }, [thing, name]);
}

/** A text whose place is gone, with all that was written there. */
export function useLeftBehind(key: string): {
  text: string;
  name?: string;
  draft: Pick<Draft<object>, 'foundFrom' | 'isUnsent' | 'discard'>;
} {
  const entry = useSyncExternalStore(subscribeToDrafts, () => entryOf(key));
  const words = (value: unknown, field?: string): string[] => {
    if (typeof value === 'string') return hasWords(value, field) ? [value] : [];
    return Object.entries(value ?? {}).flatMap(([name, inner]) => words(inner, name));
  };
  return {
    text: words(ownWords(entry?.fields)).join('\n\n'),
    name: entry?.name,
    draft: {
      isUnsent: entry !== null,
      foundFrom: entry?.at ?? null,
      discard() {
        setEntry(key, null);
        return () => entryOf(key) ?? setEntry(key, entry);
      },
    },
  };
}

/** What the person writes at `place`. `start` is what stands there without them: nothing, or the record that they edit. */
export const useDraft = <T extends object>(place: string, start: T): Draft<T> => useDraftAt(useDraftKey(place), start);

/** For a place whose person is known: `key` names both. */
export function useDraftAt<T extends object>(key: string, start: T): Draft<T> {
  const entry = useSyncExternalStore(subscribeToDrafts, () => entryOf(key));
  const [opened, setOpened] = useState({ key, turn: turns });
  if (opened.key !== key) setOpened({ key, turn: turns });

  const value = useMemo(() => textOf(entry, start), [entry, start]);
  const isOutdated = useMemo(() => isReplaced(entry, start), [entry, start]);
  const change = useCallback<Draft<T>['change']>(
    (change) => changeDraft(key, start, typeof change === 'function' ? change(getDraft(key, start)) : change),
    [key, start],
  );
  return {
    value,
    change,
    isUnsent: value !== start,
    foundFrom: entry && value !== start && entry.begun <= opened.turn ? entry.at : null,
    isOutdated,
    over: (start) => ({ changed: changedFields(entry, start) ?? {}, isOutdated: isReplaced(entry, start) }),
    overrule: () =>
      entry && setEntry(key, { ...entry, from: fingerprintsOf(start as Entry['fields'], Object.keys(entry.fields)) }),
    sent: (value) => takeSent(key, leftBy(key, start, value, typedOn)),
    saved: (value, held) => takeSent(key, leftBy(key, start, value, changedOn, held)),
    savedElsewhere(value, held) {
      // What it shows of other fields may be older than that save.
      entries.set(key, leftBy(key, {}, value, changedOn, held));
      notify();
    },
    discard() {
      setEntry(key, null);
      return () => entryOf(key) ?? setEntry(key, entry);
    },
    moveTo(place, there) {
      changeDraft(key.replace(/:.*/s, `:${place}`), there, (entryOf(key)?.fields ?? {}) as typeof there);
      setEntry(key, null);
    },
  };
}
