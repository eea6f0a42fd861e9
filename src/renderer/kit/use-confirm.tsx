import { createContext, type ReactNode, useCallback, useContext, useEffect, useId, useRef, useState } from 'react';
import { LayerHostContext } from '../lib/layers';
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

interface Asked {
  id: number;
  question: Question;
  choice: Promise<Choice>;
  settle: (choice: Choice) => void;
}

const AskContext = createContext<((question: Question) => Asked) | null>(null);
let lastId = 0;

/** Draws the dialogs, menus and questions of what it holds in `host`: that of a tab, or nothing for the window's own frame. */
export function LayerHost({ host = null, children }: { host?: HTMLElement | null; children: ReactNode }) {
  // Answered ones fade out in their place until the next one comes.
  const [asked, setAsked] = useState<(Asked & { isOpen: boolean })[]>([]);
  const put = useCallback((question: Question) => {
    const id = ++lastId;
    let resolve: (choice: Choice) => void;
    const choice = new Promise<Choice>((resolveChoice) => {
      resolve = resolveChoice;
    });
    const settle = (choice: Choice) => {
      setAsked((all) => all.map((each) => (each.id === id ? { ...each, isOpen: false } : each)));
      resolve(choice);
    };
    const own = { id, question, choice, settle };
    setAsked((all) => [...all.filter(({ isOpen }) => isOpen), { ...own, isOpen: true }]);
    return own;
  }, []);
  return (
    <LayerHostContext value={host}>
      <AskContext value={put}>{children}</AskContext>
      {asked.map((each) => (
        // Each has buttons of its own: a double click on one answers no other.
        <QuestionDialog key={each.id} {...each} />
      ))}
    </LayerHostContext>
  );
}

function QuestionDialog({ question, isOpen, settle }: Asked & { isOpen: boolean }) {
  const titleId = useId();
  const { title, text, action, cancel = 'Cancel', danger, other } = question;
  return (
    <Modal
      open={isOpen}
      onClose={() => settle(null)}
      isQuestion={cancel !== false}
      labelledBy={titleId}
      className="inset-x-0 top-[18vh] mx-auto flex max-h-[70vh] w-[min(400px,calc(100vw-32px))] flex-col rounded-xl border"
    >
      <DialogFrame
        titleId={titleId}
        title={title}
        footer={
          <>
            {cancel !== false && <Button onClick={() => settle(null)}>{cancel}</Button>}
            {other && <Button onClick={() => settle('other')}>{other}</Button>}
            <Button variant={danger ? 'danger' : 'primary'} onClick={() => settle('action')}>
              {action}
            </Button>
          </>
        }
      >
        {text && <div className="break-words text-secondary">{text}</div>}
      </DialogFrame>
    </Modal>
  );
}

/**
 * Asks the person before something can't be undone: `await ask({...})` is true when they go ahead. `choose` says which
 * button it was, null for none of those that do something. A question goes with who asked it.
 */
export function useConfirm() {
  const put = useContext(AskContext);
  const last = useRef<Asked>(null);
  const isThere = useRef(true);
  useEffect(() => {
    isThere.current = true;
    return () => {
      isThere.current = false;
      last.current?.settle(null);
    };
  }, []);
  const choose = useCallback(
    async (question: Question): Promise<Choice> => {
      last.current?.settle(null);
      // They may have left while it was being found out what to ask.
      if (!isThere.current) return null;
      last.current = put!(question);
      return last.current.choice;
    },
    [put],
  );
  const ask = useCallback(async (question: Question) => (await choose(question)) === 'action', [choose]);
  return { ask, choose };
}
