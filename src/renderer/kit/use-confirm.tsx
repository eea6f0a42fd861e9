import { type ReactNode, useCallback, useId, useRef, useState } from 'react';
import { Button } from './button';
import { DialogFrame } from './dialog-frame';
import { Modal } from './modal';

export interface Question {
  title: string;
  text?: ReactNode;
  /** The word on the button that goes ahead. */
  action: string;
  /** The word on the other one; false where there is nothing to decide. */
  cancel?: string | false;
  danger?: boolean;
  /** The word on a third button, which does something else. */
  other?: string;
}

type Choice = 'action' | 'other' | null;

/**
 * Asks the person before something can't be undone: `await ask({...})` is true when they go ahead. The caller draws
 * `dialog`. `choose` says which button it was, null for none of those that do something.
 */
export function useConfirm(): {
  ask: (question: Question) => Promise<boolean>;
  choose: (question: Question) => Promise<Choice>;
  dialog: ReactNode;
} {
  const titleId = useId();
  const [open, setOpen] = useState(false);
  // Kept while its dialog fades out.
  const [question, setQuestion] = useState<Question | null>(null);
  const [turn, setTurn] = useState(0);
  const answer = useRef<((choice: Choice) => void) | null>(null);

  const settle = useCallback((choice: Choice) => {
    setOpen(false);
    answer.current?.(choice);
    answer.current = null;
  }, []);
  const choose = useCallback(
    (next: Question) => {
      settle(null);
      setTurn((turn) => turn + 1);
      setQuestion(next);
      setOpen(true);
      return new Promise<Choice>((resolve) => {
        answer.current = resolve;
      });
    },
    [settle],
  );
  const ask = useCallback(async (next: Question) => (await choose(next)) === 'action', [choose]);

  const dialog = (
    <Modal
      // Each question has buttons of its own: a double click on one answers no other.
      key={turn}
      open={open}
      onClose={() => settle(null)}
      labelledBy={titleId}
      className="inset-x-0 top-[18vh] mx-auto flex max-h-[70vh] w-[min(400px,calc(100vw-32px))] flex-col rounded-xl border"
    >
      {question && (
        <DialogFrame
          titleId={titleId}
          title={question.title}
          footer={
            <>
              {question.cancel !== false && <Button onClick={() => settle(null)}>{question.cancel ?? 'Cancel'}</Button>}
              {question.other && <Button onClick={() => settle('other')}>{question.other}</Button>}
              <Button variant={question.danger ? 'danger' : 'primary'} onClick={() => settle('action')}>
                {question.action}
              </Button>
            </>
          }
        >
          {question.text && <div className="break-words text-secondary">{question.text}</div>}
        </DialogFrame>
      )}
    </Modal>
  );
  return { ask, choose, dialog };
}
