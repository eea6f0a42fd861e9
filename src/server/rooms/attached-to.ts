import type { ChatMessage } from '../../common/chat';
import { DOC_ATTACHMENT_MIME } from '../../common/message-kinds';

/** The line that names the files and docs that came with a post; empty without any. */
export function attachedTo({ attachments = [], docs = [] }: Pick<ChatMessage, 'attachments' | 'docs'>): string {
  const docName = (name: string, id: string) => `the doc “${name}” (${id})`;
  const names = [
    ...attachments.map(({ id, name, mime }) => (mime === DOC_ATTACHMENT_MIME ? docName(name, id) : name)),
    ...docs.map(({ id, title }) => docName(title, id)),
  ];
  return names.length > 0 ? `[With ${names.join(', ')}]` : '';
}
