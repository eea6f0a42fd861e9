import type { RunToolEntry, RunTranscriptEntry } from '../../../../common/automations';
import type { ChatMessage } from '../../../../common/chat';
import { mergeToolStartAndResult } from '../../../../common/tool-detail';
import { inSlices } from './in-slices';

const RUNNING = 'Running…';

const endStatus = ({ isError }: RunToolEntry) => (isError ? 'error' : 'done');

/** A run's steps as the messages of a chat. Entries have no times, so they stand a second apart before `until`. */
export async function transcriptToMessages(entries: RunTranscriptEntry[], live: boolean, until = Date.now()) {
  const messages: ChatMessage[] = [];
  const calls = new Map<string, ChatMessage>();
  const add = (fields: Pick<ChatMessage, 'role' | 'content' | 'status'> & Partial<ChatMessage>) => {
    const at = messages.length;
    messages.push({ id: `t${at}`, roomId: '', agentId: 'run', ts: until - (entries.length - at) * 1000, ...fields });
    return messages[at]!;
  };

  const addCall = (entry: RunToolEntry) => {
    const { callId, integration } = entry;
    const toolName = entry.name || 'tool';
    const detail = entry.detail || entry.path;
    const isStart = entry.kind === 'tool_start';
    const begun = isStart ? undefined : calls.get(callId);
    if (begun) {
      begun.content = mergeToolStartAndResult(
        toolName,
        begun.content === RUNNING ? '' : begun.content,
        detail || 'Done',
      );
      begun.status = endStatus(entry);
      return;
    }
    const content = detail || (isStart ? RUNNING : 'Done');
    const status = isStart ? 'streaming' : endStatus(entry);
    const message = add({ role: 'tool', toolName, content, status, ...(integration && { integration }) });
    if (callId) calls.set(callId, message);
  };

  const read = (entry: RunTranscriptEntry) => {
    if (entry.kind === 'tool_start' || entry.kind === 'tool_done') addCall(entry);
    else if (!('text' in entry) || !entry.text.trim()) return;
    else if (entry.kind === 'thinking') add({ role: 'assistant', content: '', thinking: entry.text, status: 'done' });
    else if (entry.kind === 'assistant') add({ role: 'assistant', content: entry.text, status: 'done' });
    else if (entry.kind === 'error') add({ role: 'assistant', content: entry.text, status: 'error' });
  };
  await inSlices(entries, (slice) => slice.forEach(read));
  // A call that was still open when its run ended never had a result.
  return messages.map(
    (message): ChatMessage => (live || message.status !== 'streaming' ? message : { ...message, status: 'error' }),
  );
}
