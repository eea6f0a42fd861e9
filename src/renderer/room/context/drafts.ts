import type { ChatAttachment } from '../../../common/chat';
import type { Doc } from '../../../common/docs';
import {
  appendDraft,
  changeDraft as change,
  getDraft as get,
  returnToDraft,
  useDraftAt,
  type Draft as Written,
} from '../../state/drafts';
import { trimPrompt } from '../prompt/prompt-text';
import type { Written as Outgoing } from './handoff';
import type { Meant } from './mentions';
import type { ReturnNote } from './refusals';

export type DraftDoc = Pick<Doc, 'id' | 'title'>;

/** What somebody has written and attached in a room but not sent. */
export interface Draft {
  text: string;
  attachments: ChatAttachment[];
  docs: DraftDoc[];
  meant: Meant[];
  /** Why some of it has come back, the newest first. */
  notes: ReturnNote[];
}

const EMPTY: Draft = { text: '', attachments: [], docs: [], meant: [], notes: [] };

/** How to call a text that is back: nobody knows of each whether it was taken. */
export const whatIsBack = (note?: ReturnNote) => (note?.after === undefined ? 'Unsent text' : 'Your text');

export const isEmpty = ({ text, attachments, docs }: Draft) => text === '' && attachments.length + docs.length === 0;

/** What would be sent now. */
export function writtenIn({ text: whole, attachments, docs, meant }: Draft): Outgoing {
  const text = trimPrompt(whole);
  return {
    text,
    attachmentIds: attachments.map(({ id }) => id),
    docIds: docs.map(({ id }) => id),
    meant: meant.map((each) => ({ ...each, start: each.start - whole.indexOf(text) })),
  };
}

/** Names the draft of a person for one chat of a room: that of an agent, a space or a thread. */
export const draftKey = (userId: string, roomId: string, chat: string) => `${userId}:room:${roomId}:${chat}`;

export const getDraft = (key: string): Draft => get(key, EMPTY);

export function changeDraft(key: string, changed: (draft: Draft) => Partial<Draft>): void {
  const draft = getDraft(key);
  const next = changed(draft);
  change(key, EMPTY, isEmpty({ ...draft, ...next }) ? EMPTY : next);
}

export const clearDraft = (key: string): void => changeDraft(key, () => EMPTY);

/** Puts a text with its attachments in front of what is being written there. */
export const prependDraft = (key: string, written: Partial<Draft>): void =>
  returnToDraft(key, EMPTY, { ...EMPTY, ...written });

/** The same with all that was written at a place that is gone. Each window that shows the room does it. */
export function rescueDraft(from: string, to: string): void {
  returnToDraft(to, EMPTY, getDraft(from), from);
  clearDraft(from);
}

/** What was written before an agent was there, or known, goes to the first one, behind what is written there already. */
export function adoptDraft(from: string, to: string): void {
  if (!isEmpty(getDraft(from))) appendDraft(from, to, EMPTY);
}

/** The same draft for every composer of that chat, with what stands beside it when the person finds it again. */
export const useRoomDraft = (key: string): Written<Draft> => useDraftAt(key, EMPTY);
export const useDraft = (key: string): Draft => useRoomDraft(key).value;
