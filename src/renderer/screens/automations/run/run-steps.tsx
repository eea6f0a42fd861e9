import { memo, useMemo } from 'react';
import type { AutomationRun, RunTranscriptEntry } from '../../../../common/automations';
import { Row, type TranscriptPlace, TranscriptPlaceContext } from '../../../chat/list/transcript-row';
import type { TranscriptRow } from '../../../chat/list/transcript-rows';
import { Disclosure } from '../../../kit/disclosure';
import { PageRows } from '../../../kit/page-rows';
import { counted } from '../../../lib/counted';
import { PlainBlock } from '../../../widgets/automations/plain-block';
import { resolveAgentBackendProvider } from '../../../widgets/logos/model-provider-logo';
import { cloudBackendName } from '../../../widgets/machines/agent-backends';
import { useRunRows } from './use-run-rows';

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
  const steps = useRunRows(run, transcript, output);
  const sent = transcript.find(({ kind }) => kind === 'user') ?? transcript.find(({ kind }) => kind === 'room_turn');
  const prompt = sent && 'text' in sent ? sent.text : '';
  if (!steps || (steps.rows.length === 0 && !prompt)) return null;
  const closedLabel = steps.calls > 0 ? `Show steps · ${counted(steps.calls, 'tool call')}` : 'Show steps';
  return (
    <Disclosure label={(isOpen) => (isOpen ? 'Hide steps' : closedLabel)}>
      <RunConversation rows={steps.rows} backend={run.executorBackend} orgId={orgId} />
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
  rows: TranscriptRow[];
  backend: string;
  orgId?: string;
}

/** Drawn as a room's transcript is. Of a long run, only the rows near the view. */
const RunConversation = memo(function RunConversation({ rows, backend, orgId }: ConversationProps) {
  const place = useMemo((): TranscriptPlace => {
    const agent = { label: cloudBackendName(backend), provider: resolveAgentBackendProvider(backend) };
    return { agent: () => agent, orgId };
  }, [backend, orgId]);
  return (
    <TranscriptPlaceContext value={place}>
      <PageRows rows={rows} rowKey={keyOf} rowHeight={ROW_HEIGHT} drawnAtOnce={4}>
        {(row) => <Row row={row} />}
      </PageRows>
    </TranscriptPlaceContext>
  );
});
