import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { AskMessage } from '../../../../common/ask';
import { RowScroller, type RowScrollerHandle } from '../../../chat/list/row-scroller';
import { useStore } from '../../../lib/store';
import { AskReceiptPanel } from './ask-receipt-panel';
import type { AskStore } from './ask-store';
import { CorrectionDialog } from './correction-dialog';
import { AnswerRow, LiveRow, QuestionRow } from './message-rows';

interface Row {
  key: string;
  message: AskMessage;
}

const textOf = ({ message }: Row) => message.content;
const heightOf = ({ message: { role, content } }: Row) =>
  (role === 'user' ? 42 : 106) + 21 * (Math.floor(content.length / 130) + content.split('\n').length);

/** The open conversation, with the answer that is being written at its end. `notes` stand above it. */
export function Conversation({ ask, notes }: { ask: AskStore; notes: ReactNode }) {
  const messages = useStore(ask, (state) => state.messages);
  const isOpening = useStore(ask, ({ opening }) => opening);
  const isBusy = useStore(ask, ({ live }) => live !== null);
  const rows = useMemo(() => messages.map((message) => ({ key: message.id, message })), [messages]);
  const [explained, setExplained] = useState<AskMessage | null>(null);
  const [corrected, setCorrected] = useState<AskMessage | null>(null);
  const scroller = useRef<RowScrollerHandle>(null);
  useEffect(() => {
    if (isBusy) scroller.current?.toEnd();
  }, [isBusy]);

  if (isOpening) return <div aria-busy className="flex-1" />;
  return (
    <>
      <RowScroller
        ref={scroller}
        rows={rows}
        heightOf={heightOf}
        textOf={textOf}
        renderHead={() => notes}
        renderRow={({ key, message }) =>
          message.role === 'user' ? (
            <QuestionRow key={key} message={message} />
          ) : (
            <AnswerRow
              key={key}
              message={message}
              onRate={ask.rate}
              onCorrect={setCorrected}
              onExplain={setExplained}
            />
          )
        }
      >
        <LiveRow ask={ask} />
      </RowScroller>
      {explained && <AskReceiptPanel message={explained} onClose={() => setExplained(null)} />}
      {corrected && (
        <CorrectionDialog onSave={(text) => ask.correct(corrected.id, text)} onClose={() => setCorrected(null)} />
      )}
    </>
  );
}
