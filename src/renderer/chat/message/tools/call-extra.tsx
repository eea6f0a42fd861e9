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

/** How far the reverts of a group's calls are, by the calls' ids. */
export interface Reverts {
  /** The one that waits for a yes. */
  asking: string | null;
  atWork: readonly string[];
  /** Why a change couldn't be taken back. */
  refusals: Record<string, string>;
}

export const NO_REVERTS: Reverts = { asking: null, atWork: [], refusals: {} };

export interface RevertProps {
  message: ChatMessage;
  /** A store, so that only the rows concerned render. */
  reverts: Store<Reverts>;
  onRevertMessage?: OnRevertMessage;
}

/** The right end of a call's title line: its state, and the way to take its change back. */
export function CallExtra({ message, reverts, onRevertMessage }: RevertProps) {
  const { status, diffPatch, canRevert, reverted } = message;
  return (
    <span className="ml-auto flex shrink-0 items-center gap-1.5">
      {onRevertMessage && diffPatch && canRevert !== false && status === 'done' && !reverted && (
        <Revert message={message} reverts={reverts} onRevertMessage={onRevertMessage} />
      )}
      {status === 'streaming' ? (
        <AtWork message={message} />
      ) : status === 'error' ? (
        <span className="text-sm text-danger-text">error</span>
      ) : (
        <CircleCheck size={14} aria-label="done" className="text-success" />
      )}
    </span>
  );
}

function AtWork({ message }: { message: ChatMessage }) {
  if (useIsAwaited(message)) {
    return <ShieldAlert size={14} aria-label={WAITS_FOR_APPROVAL} className="text-warning" />;
  }
  return (
    <>
      <ElapsedTime since={message.ts} />
      <LoaderCircle size={14} aria-label="running" className="animate-work text-accent" />
    </>
  );
}

function Revert({ message: { id, agentId }, reverts, onRevertMessage }: Required<RevertProps>) {
  const isAsking = useStore(reverts, ({ asking }) => asking === id);
  const isAtWork = useStore(reverts, ({ atWork }) => atWork.includes(id));
  // The pressed button goes away, so the focus is handed to the one in its place.
  const [wasAnswered, setWasAnswered] = useState(false);
  const ask = () => {
    setWasAnswered(false);
    const { [id]: _, ...refusals } = reverts.get().refusals;
    reverts.set({ ...reverts.get(), asking: id, refusals });
  };
  const answer = async (yes: boolean) => {
    setWasAnswered(true);
    if (!yes) return reverts.set({ ...reverts.get(), asking: null });
    reverts.set({ ...reverts.get(), asking: null, atWork: [...reverts.get().atWork, id] });
    const refusal = await onRevertMessage(id, agentId);
    const { asking, atWork, refusals } = reverts.get();
    reverts.set({
      asking,
      atWork: atWork.filter((other) => other !== id),
      refusals: refusal ? { ...refusals, [id]: refusal } : refusals,
    });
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
export function RevertRefusal({ message: { id, reverted }, reverts }: RevertProps) {
  const refusal = useStore(reverts, ({ refusals }) => refusals[id]);
  if (!refusal || reverted) return null;
  return (
    <p role="alert" className="mt-1 text-right text-sm wrap-anywhere text-danger-text">
      {refusal}
    </p>
  );
}
