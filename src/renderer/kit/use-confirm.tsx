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
}

/**
 * Asks the person before something can't be undone: `await ask({...})` is true when they go ahead. The caller draws
 * `dialog`.
 */
export function useConfirm(): { ask: (question: Question) => Promise<boolean>; dialog: ReactNode } {
  const titleId = useId();
  const [open, setOpen] = useState(false);
  // Kept while its dialog fades out.
  const [question, setQuestion] = useState<Question | null>(null);
  const answer = useRef<((yes: boolean) => void) | null>(null);

  const settle = useCallback((yes: boolean) => {
    setOpen(false);
    answer.current?.(yes);
    answer.current = null;
  }, []);
  const ask = useCallback(
    (next: Question) => {
      settle(false);
      setQuestion(next);
      setOpen(true);
      return new Promise<boolean>((resolve) => {
        answer.current = resolve;
      });
    },
    [settle],
  );

  const dialog = (
    <Modal
      open={open}
      onClose={() => settle(false)}
      labelledBy={titleId}
      className="inset-x-0 top-[18vh] mx-auto flex max-h-[70vh] w-[min(400px,calc(100vw-32px))] flex-col rounded-xl border"
    >
      {question && (
        <DialogFrame
          titleId={titleId}
          title={question.title}
          footer={
            <>
              {question.cancel !== false && (
                <Button onClick={() => settle(false)}>{question.cancel ?? 'Cancel'}</Button>
              )}
              <Button variant={question.danger ? 'danger' : 'primary'} onClick={() => settle(true)}>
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
  return { ask, dialog };
}
