/** Texts that are back and may have arrived all the same: each lies beside the ids of the messages that it went out as. */
import { useSyncExternalStore } from 'react';
import { batchOf, messageIdIn } from '../../common/message-id';
import { isEqual } from '../lib/keep-unchanged';
import { useDraftKey } from './drafts';
import { listIn, writtenSince } from './joined-text';
import { type Entry, entryOf, heldEntries, setEntry, subscribeToDrafts } from './stored-drafts';

export interface SentText {
  ids: readonly string[];
  written: object;
  /** The server hasn't all of them. */
  isMissing?: true;
}

/** Lies beside such a text. */
export interface SentNote {
  sent?: SentText;
}

/** How to call a text that is back: nobody knows of each whether it was taken. */
export const whatIsBack = (note?: SentNote) => (note?.sent && !note.sent.isMissing ? 'Your text' : 'Unsent text');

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
    heldEntries()
      .flatMap(([key, entry]) => (key.startsWith(mine) ? notesIn(entry) : []))
      .flatMap(({ sent }) => (sent && !sent.isMissing ? sent.ids : []))
      .join(' '),
  );
}

/** Takes the server's answer to `asked`: a text goes once each message that it went out as was found. */
export function settleDoubts(found: readonly string[], asked: readonly string[]): void {
  for (const [key, entry] of heldEntries()) {
    for (const note of notesIn(entry)) {
      const { fields } = entryOf(key) ?? {};
      const { sent } = note;
      if (!fields || !sent?.ids.every((id) => asked.includes(id))) continue;
      const missing = { ...note, sent: { ...sent, isMissing: true } };
      const notes = listIn(fields, 'notes').map((each) => (isEqual(each, note) ? missing : each));
      const left = sent.ids.every((id) => found.includes(id))
        ? writtenSince(fields, { ...sent.written, notes: [note] })
        : { ...fields, notes };
      setEntry(key, left && { ...entry!, fields: left });
    }
  }
}
