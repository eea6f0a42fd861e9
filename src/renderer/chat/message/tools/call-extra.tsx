import { CircleCheck, LoaderCircle, ShieldAlert, Undo2 } from 'lucide-react';
import { useState } from 'react';
import { WAITS_FOR_APPROVAL } from '../../../../common/approval-modes';
import type { ChatMessage } from '../../../../common/chat';
import { Button } from '../../../kit/button';
import { type Store, useStore } from '../../../lib/store';
import { useIsAwaited } from './awaited-call';
import { ElapsedTime } from './elapsed-time';

/** Answers why the change can't be taken back, or null once it is. */
export type OnRevertMessage = (messageId: string, agentId?: string) => Promise<string | null>;

/** How far the reverts of a group's calls are. */
export interface RevertSteps {
  /** The call whose revert waits for a yes. */
  asking: string | null;
  /** The calls that are being taken back, as null, and why others couldn't be. */
  answers: Record<string, string | null>;
}

interface Props {
  message: ChatMessage;
  /** A store, so that only the rows concerned render. */
  steps: Store<RevertSteps>;
  onRevertMessage?: OnRevertMessage;
}

/** The right end of a call's title line: its state, and the way to take its change back. */
export function CallExtra({ message, steps, onRevertMessage }: Props) {
  const { status, diffPatch, canRevert, reverted } = message;
  return (
    <span className="ml-auto flex shrink-0 items-center gap-1.5">
      {onRevertMessage && diffPatch && canRevert !== false && status === 'done' && !reverted && (
        <Revert message={message} steps={steps} onRevertMessage={onRevertMessage} />
      )}
      {status === 'streaming' ? (
        <AtWork message={message} />
      ) : status === 'error' ? (
        <span className="text-sm text-danger-text">error</span>
      ) : (
        <CircleCheck size={14} strokeWidth={1.75} aria-label="done" className="text-success" />
      )}
    </span>
  );
}

function AtWork({ message }: { message: ChatMessage }) {
  if (useIsAwaited(message)) {
    return <ShieldAlert size={14} strokeWidth={1.75} aria-label={WAITS_FOR_APPROVAL} className="text-warning" />;
  }
  return (
    <>
      <ElapsedTime since={message.ts} />
      <LoaderCircle size={14} aria-label="running" className="animate-work text-accent" />
    </>
  );
}

function Revert({ message: { id, agentId }, steps, onRevertMessage }: Required<Props>) {
  const isAsking = useStore(steps, ({ asking }) => asking === id);
  const isAtWork = useStore(steps, ({ answers }) => answers[id] === null);
  // The pressed button goes away, so the focus is handed to the one in its place.
  const [wasAnswered, setWasAnswered] = useState(false);
  const ask = () => {
    setWasAnswered(false);
    const { [id]: _, ...answers } = steps.get().answers;
    steps.set({ asking: id, answers });
  };
  const answer = async (yes: boolean) => {
    setWasAnswered(true);
    const told = (refusal: string | null) => ({ ...steps.get().answers, [id]: refusal });
    if (!yes) return steps.set({ ...steps.get(), asking: null });
    steps.set({ asking: null, answers: told(null) });
    const refusal = await onRevertMessage(id, agentId);
    steps.set({ ...steps.get(), answers: told(refusal ?? '') });
  };
  if (!isAsking) {
    return (
      <Button
        size="sm"
        variant="ghost"
        icon={Undo2}
        busy={isAtWork}
        title="Revert this file change"
        autoFocus={wasAnswered}
        className="gap-1 px-1.5 font-normal text-muted"
        onClick={ask}
      >
        {isAtWork ? 'Reverting' : 'Revert'}
      </Button>
    );
  }
  return (
    <span className="flex items-center">
      <span className="mr-1 text-sm text-danger-text">Revert?</span>
      <Button size="sm" variant="ghost" className="text-danger-text" onClick={() => void answer(true)}>
        Yes
      </Button>
      <Button size="sm" variant="ghost" autoFocus onClick={() => void answer(false)}>
        No
      </Button>
    </span>
  );
}

/** Why a call's change couldn't be taken back, below its title line. */
export function RevertRefusal({ message: { id, reverted }, steps }: Pick<Props, 'message' | 'steps'>) {
  const refusal = useStore(steps, ({ answers }) => answers[id]);
  if (!refusal || reverted) return null;
  return (
    <p role="alert" className="mt-1 text-right text-sm wrap-anywhere text-danger-text">
      {refusal}
    </p>
  );
}
