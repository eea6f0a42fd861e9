import { useMemo, useRef } from 'react';
import { type AutomationRun, isLiveRun, type RunTranscriptEntry } from '../../../../common/automations';
import type { ChatMessage } from '../../../../common/chat';
import { transcriptRows } from '../../../chat/list/transcript-rows';
import { spawnedIssuesFromMessage } from '../../../chat/message/tools/spawned-issues';
import { chatMessageToToolCallEntry } from '../../../chat/message/tools/tool-call-entry';
import { coalesceTurns, groupMessages, turnFacts } from '../../../chat/timeline/timeline';
import { useRefreshed } from '../../../lib/use-refreshed';
import { inSlices, pauseAfter } from './in-slices';
import { transcriptToMessages } from './run-messages';

const COMPARED = ['role', 'toolName', 'status', 'content', 'thinking'] as const;

/** The former object for each message that is as it was, so that its row isn't drawn again. */
const reusing = (former: ChatMessage[], next: ChatMessage[]) =>
  next.map((message, at) =>
    COMPARED.every((field) => former[at]?.[field] === message[field]) ? former[at]! : message,
  );

/** What rows read of a message is cached with it. Left to the first render, thousands would be read in one task. */
function fillCaches(messages: ChatMessage[]): void {
  turnFacts(groupMessages(messages));
  for (const call of messages.filter(({ role }) => role === 'tool')) {
    chatMessageToToolCallEntry(call);
    spawnedIssuesFromMessage(call);
  }
}

/** A run's steps as the rows of a chat, without a last reply that is its `output`. Null until they are ready. */
export function useRunRows(run: AutomationRun, transcript: RunTranscriptEntry[], output: string) {
  const isLive = isLiveRun(run.status);
  const former = useRef<ChatMessage[]>([]);
  const prepare = async () => {
    const messages = reusing(
      former.current,
      await transcriptToMessages(transcript, isLive, run.finishedAt ?? undefined),
    );
    const last = messages.at(-1);
    if (output && last?.role === 'assistant' && last.content.trim() === output) messages.pop();
    former.current = messages;
    await inSlices(messages, fillCaches);
    const items = coalesceTurns(groupMessages(messages));
    await pauseAfter(messages);
    return {
      rows: transcriptRows(items, new Map(), isLive),
      calls: messages.filter(({ role }) => role === 'tool').length,
    };
  };
  const inputs = useMemo(() => [transcript, isLive, output], [transcript, isLive, output]);
  return useRefreshed(run.id, prepare, inputs).data;
}
