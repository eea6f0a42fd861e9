import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { type AutomationRun, isLiveRun, type RunTranscriptEntry } from '../../../../common/automations';
import type { ChatMessage } from '../../../../common/chat';
import { Row, type TranscriptPlace, TranscriptPlaceContext } from '../../../chat/list/transcript-row';
import { type TranscriptRow, transcriptRows } from '../../../chat/list/transcript-rows';
import { coalesceTurns, groupMessages } from '../../../chat/timeline/timeline';
import { Disclosure } from '../../../kit/disclosure';
import { PageRows } from '../../../kit/page-rows';
import { counted } from '../../../lib/counted';
import { PlainBlock } from '../../../widgets/automations/plain-block';
import { resolveAgentBackendProvider } from '../../../widgets/logos/model-provider-logo';
import { cloudBackendName } from '../../../widgets/machines/agent-backends';
import { reusingMessages, transcriptToMessages } from './run-messages';

const ROW_HEIGHT = 80;

const keyOf = ({ key }: TranscriptRow) => key;

interface Props {
  run: AutomationRun;
  transcript: RunTranscriptEntry[];
  /** The result, which stands above already. */
  output: string;
  orgId?: string;
}

/** Every step of a run, on demand. */
export function RunSteps({ run, transcript, output, orgId }: Props) {
  const isLive = isLiveRun(run.status);
  const { finishedAt } = run;
  const shown = useRef<ChatMessage[]>([]);
  const messages = useMemo(() => {
    const all = reusingMessages(shown.current, transcriptToMessages(transcript, isLive, finishedAt ?? undefined));
    const last = all.at(-1);
    return output && last?.role === 'assistant' && last.content.trim() === output ? all.slice(0, -1) : all;
  }, [transcript, isLive, finishedAt, output]);
  useLayoutEffect(() => {
    shown.current = messages;
  });

  const sent = transcript.find(({ kind }) => kind === 'user') ?? transcript.find(({ kind }) => kind === 'room_turn');
  const prompt = sent && 'text' in sent ? sent.text : '';
  if (messages.length === 0 && !prompt) return null;
  const calls = messages.filter(({ role }) => role === 'tool').length;
  const closedLabel = calls > 0 ? `Show steps · ${counted(calls, 'tool call')}` : 'Show steps';
  return (
    <Disclosure label={(isOpen) => (isOpen ? 'Hide steps' : closedLabel)}>
      <RunConversation messages={messages} backend={run.executorBackend} orgId={orgId} />
      {prompt && (
        <div className="mt-2">
          <Disclosure label="Prompt sent to the agent">
            <PlainBlock>{prompt}</PlainBlock>
          </Disclosure>
        </div>
      )}
    </Disclosure>
  );
}

interface ConversationProps {
  messages: ChatMessage[];
  backend: string;
  orgId?: string;
}

/** The rows of a room's transcript. Of a long run, only those near the view are drawn. */
const RunConversation = memo(function RunConversation({ messages, backend, orgId }: ConversationProps) {
  const rows = useMemo(() => transcriptRows(coalesceTurns(groupMessages(messages)), new Map()), [messages]);
  const place = useMemo((): TranscriptPlace => {
    const agent = { label: cloudBackendName(backend), provider: resolveAgentBackendProvider(backend) };
    return { agent: () => agent, orgId };
  }, [backend, orgId]);
  return (
    <TranscriptPlaceContext value={place}>
      <PageRows rows={rows} rowKey={keyOf} rowHeight={ROW_HEIGHT}>
        {(row) => <Row row={row} />}
      </PageRows>
    </TranscriptPlaceContext>
  );
});
