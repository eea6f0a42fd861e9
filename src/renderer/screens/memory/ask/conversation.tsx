import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import type { AskMessage } from '../../../../common/ask';
import { RowScroller, type RowScrollerHandle } from '../../../chat/list/row-scroller';
import { plainText } from '../../../content/markdown/plain-words';
import { NewWords } from '../../../kit/new-words';
import { useStore } from '../../../lib/store';
import { AskReceiptPanel } from './ask-receipt-panel';
import type { AskStore } from './ask-store';
import { CorrectionDialog } from './correction-dialog';
import { AnswerRow, QuestionRow } from './message-rows';

interface Row {
  /** Its place, which an answer keeps when it is stored. Messages come and go only at the end. */
  key: string;
  /** Absent for the answer that is being written. */
  message?: AskMessage;
}

const textOf = ({ message }: Row) => message?.content ?? '';

function heightOf(row: Row): number {
  const text = textOf(row);
  return (row.message?.role === 'user' ? 42 : 106) + 21 * (Math.floor(text.length / 130) + text.split('\n').length);
}

/** The open conversation, with the answer that is being written at its end. `notes` stand above it. */
export function Conversation({ ask, notes }: { ask: AskStore; notes: ReactNode }) {
  const messages = useStore(ask, (state) => state.messages);
  const isOpening = useStore(ask, ({ opening }) => opening);
  const isBusy = useStore(ask, ({ live }) => live !== null);
  const rows = useMemo(
    () => (isBusy ? [...messages, undefined] : messages).map((message, place): Row => ({ key: `${place}`, message })),
    [messages, isBusy],
  );
  const [explained, setExplained] = useState<AskMessage | null>(null);
  const [corrected, setCorrected] = useState<AskMessage | null>(null);
  const scroller = useRef<RowScrollerHandle>(null);
  useEffect(() => {
    if (isBusy) scroller.current?.toEnd();
  }, [isBusy]);

  if (isOpening) return <div aria-busy className="flex-1" />;
  const last = messages.at(-1);
  return (
    <>
      <NewWords id={last?.id ?? ''} words={last?.role === 'assistant' ? plainText(last.content) : ''} />
      <RowScroller
        ref={scroller}
        rows={rows}
        heightOf={heightOf}
        textOf={textOf}
        renderHead={() => notes}
        renderRow={({ key, message }) =>
          message?.role === 'user' ? (
            <QuestionRow key={key} rowKey={key} message={message} />
          ) : (
            <AnswerRow
              key={key}
              rowKey={key}
              ask={ask}
              message={message}
              onCorrect={setCorrected}
              onExplain={setExplained}
            />
          )
        }
      />
      {explained && <AskReceiptPanel message={explained} onClose={() => setExplained(null)} />}
      {corrected && (
        <CorrectionDialog
          messageId={corrected.id}
          onSave={(text) => ask.correct(corrected.id, text)}
          onClose={() => setCorrected(null)}
        />
      )}
    </>
  );
}
