import type { ActionDraft } from '../../common/chat';

const READING = ['get', 'list', 'search', 'read', 'find', 'fetch'];
const WRITING = ['create', 'update', 'delete', 'set', 'add', 'send', 'write'];
const SPEAKING = ['send', 'post', 'reply', 'comment', 'tweet'];
const TEXT_ARGUMENTS = ['body', 'text', 'message', 'content'];
const OTHER_TEXTS = ['subject', 'title', 'comment', 'description'];
const FINAL = ['delete', 'remove', 'merge', 'close', 'archive'];

const wordsOf = (name: string) =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .match(/[a-z\d]+/g) ?? ([] as string[]);

/** Where a server gives no hint, only a name that plainly reads counts as reading. */
export function isWriteTool(name: string, readOnlyHint?: boolean): boolean {
  if (readOnlyHint !== undefined) return !readOnlyHint;
  const [first = '', ...others] = wordsOf(name);
  return !READING.includes(first) || others.some((word) => WRITING.includes(word));
}

function shownAs(name: string, { subject }: Record<string, unknown>): Pick<ActionDraft, 'kind' | 'title'> {
  const title = wordsOf(name)
    .join(' ')
    .replace(/^./, (letter) => letter.toUpperCase());
  return typeof subject === 'string' ? { kind: 'email', title: subject || title } : { kind: 'message', title };
}

/** How a write that sends words to people is shown as a draft; null for any other. */
export function asDraft(name: string, args: Record<string, unknown>) {
  const hasText = TEXT_ARGUMENTS.some((key) => typeof args[key] === 'string');
  return hasText && wordsOf(name).some((word) => SPEAKING.includes(word)) ? shownAs(name, args) : null;
}

/** The same where nobody is there to approve: any write with a text for people, unless that only comes along. */
export function asLaterDraft(name: string, args: Record<string, unknown>) {
  const hasText = [...TEXT_ARGUMENTS, ...OTHER_TEXTS].some((key) => typeof args[key] === 'string' && args[key].trim());
  return hasText && !wordsOf(name).some((word) => FINAL.includes(word)) ? shownAs(name, args) : null;
}
