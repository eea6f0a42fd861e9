import { useSyncExternalStore } from 'react';
import type { ChatAttachment } from '../../../common/chat';
import type { Doc } from '../../../common/docs';
import { readStoredJson, removeStored, writeStored } from '../../lib/page-storage';
import type { Meant } from './mentions';

export type DraftDoc = Pick<Doc, 'id' | 'title'>;

/** What somebody has written and attached but not sent. */
export interface Draft {
  text: string;
  attachments: ChatAttachment[];
  docs: DraftDoc[];
  meant: Meant[];
}

const EMPTY: Draft = { text: '', attachments: [], docs: [], meant: [] };
const PREFIX = 'plove-draft:';
/** In a pause, not while somebody types: a long text takes time to store. */
const SAVE_MS = 1000;

const drafts = new Map<string, Draft>();
const listeners = new Set<() => void>();
const unsaved = new Set<string>();
let saving: ReturnType<typeof setTimeout> | undefined;

export const isEmpty = ({ text, attachments, docs }: Draft) => text === '' && attachments.length + docs.length === 0;

/** Names the draft of a person for one chat of a room: that of an agent, a space or a thread. */
export const draftKey = (userId: string, roomId: string, chat: string) => `${userId}:${roomId}:${chat}`;

function load(key: string): Draft {
  const stored = readStoredJson(PREFIX + key, 'session') as Draft | null;
  return typeof stored?.text === 'string' && Array.isArray(stored.attachments) ? { ...EMPTY, ...stored } : EMPTY;
}

export function getDraft(key: string): Draft {
  let draft = drafts.get(key);
  if (!draft) {
    draft = load(key);
    drafts.set(key, draft);
  }
  return draft;
}

function save(): void {
  for (const key of unsaved) {
    const draft = getDraft(key);
    // One that is too long to store stays until the page goes.
    if (isEmpty(draft)) removeStored(PREFIX + key, 'session');
    else writeStored(PREFIX + key, JSON.stringify(draft), 'session');
  }
  unsaved.clear();
}
window.addEventListener('pagehide', save);

export function changeDraft(key: string, change: (draft: Draft) => Partial<Draft>): void {
  const draft = getDraft(key);
  drafts.set(key, { ...draft, ...change(draft) });
  unsaved.add(key);
  clearTimeout(saving);
  saving = setTimeout(save, SAVE_MS);
  for (const listener of listeners) listener();
}

export const clearDraft = (key: string): void => changeDraft(key, () => EMPTY);

/** Puts a text with its attachments in front of what is being written there. */
export function prependDraft(key: string, { text, attachments, docs, meant }: Draft): void {
  const before = text && `${text}\n\n`;
  changeDraft(key, (draft) => ({
    text: draft.text ? before + draft.text : text,
    meant: [...meant, ...draft.meant.map((each) => ({ ...each, start: each.start + before.length }))],
    attachments: [...attachments, ...draft.attachments],
    docs: [...docs.filter(({ id }) => !draft.docs.some((doc) => doc.id === id)), ...draft.docs],
  }));
}

/** What was written before there was an agent goes to the first one. */
export function adoptDraft(from: string, to: string): void {
  const draft = getDraft(from);
  if (isEmpty(draft) || !isEmpty(getDraft(to))) return;
  changeDraft(to, () => draft);
  clearDraft(from);
}

const subscribe = (listener: () => void) => {
  listeners.add(listener);
  return () => listeners.delete(listener);
};

/** The same draft for every composer of that chat. */
export const useDraft = (key: string): Draft => useSyncExternalStore(subscribe, () => getDraft(key));
