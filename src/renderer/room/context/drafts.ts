import { useSyncExternalStore } from 'react';
import type { ChatAttachment } from '../../../common/chat';
import type { Doc } from '../../../common/docs';

export type DraftDoc = Pick<Doc, 'id' | 'title'>;

/** What somebody has written and attached but not sent. */
export interface Draft {
  text: string;
  attachments: ChatAttachment[];
  docs: DraftDoc[];
}

const EMPTY: Draft = { text: '', attachments: [], docs: [] };
const PREFIX = 'plove-draft:';
/** Not at every key: a long text takes time to store. */
const SAVE_MS = 300;

const drafts = new Map<string, Draft>();
const listeners = new Set<() => void>();
const unsaved = new Set<string>();
let saving: ReturnType<typeof setTimeout> | undefined;

const isEmpty = ({ text, attachments, docs }: Draft) => text === '' && attachments.length + docs.length === 0;

/** Names the draft of a person for one chat of a room: that of an agent, a space or a thread. */
export const draftKey = (userId: string, roomId: string, chat: string) => `${userId}:${roomId}:${chat}`;

function load(key: string): Draft {
  try {
    const stored = JSON.parse(sessionStorage.getItem(PREFIX + key) ?? 'null');
    if (typeof stored?.text === 'string' && Array.isArray(stored.attachments)) return { ...EMPTY, ...stored };
  } catch {}
  return EMPTY;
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
  clearTimeout(saving);
  saving = undefined;
  for (const key of unsaved) {
    const draft = getDraft(key);
    try {
      if (isEmpty(draft)) sessionStorage.removeItem(PREFIX + key);
      else sessionStorage.setItem(PREFIX + key, JSON.stringify(draft));
    } catch {
      // Too long to store; it stays until the page goes.
    }
  }
  unsaved.clear();
}
window.addEventListener('pagehide', save);

export function changeDraft(key: string, change: (draft: Draft) => Partial<Draft>): void {
  const draft = getDraft(key);
  drafts.set(key, { ...draft, ...change(draft) });
  unsaved.add(key);
  saving ??= setTimeout(save, SAVE_MS);
  for (const listener of listeners) listener();
}

export const clearDraft = (key: string): void => changeDraft(key, () => EMPTY);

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
