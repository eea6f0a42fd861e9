import type { ActionDraft } from '../../common/chat';

const READING = ['get', 'list', 'search', 'read', 'find', 'fetch'];
const WRITING = ['create', 'update', 'delete', 'set', 'add', 'send', 'write'];
const SPEAKING = ['send', 'post', 'reply', 'comment', 'tweet'];
const TEXT_ARGUMENTS = ['body', 'text', 'message', 'content'];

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

/** How a write that sends words to people is shown as a draft; null for any other. */
export function asDraft(name: string, args: Record<string, unknown>): Pick<ActionDraft, 'kind' | 'title'> | null {
  const words = wordsOf(name);
  const hasText = TEXT_ARGUMENTS.some((key) => typeof args[key] === 'string');
  if (!hasText || !words.some((word) => SPEAKING.includes(word))) return null;
  const title = words.join(' ').replace(/^./, (letter) => letter.toUpperCase());
  return typeof args.subject === 'string'
    ? { kind: 'email', title: args.subject || title }
    : { kind: 'message', title };
}
