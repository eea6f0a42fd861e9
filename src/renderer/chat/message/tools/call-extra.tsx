import { CircleCheck, LoaderCircle, Undo2 } from 'lucide-react';
import { useState } from 'react';
import type { ChatMessage } from '../../../../common/chat';
import { Button } from '../../../kit/button';
import { type Store, useStore } from '../../../lib/store';
import { ElapsedTime } from './elapsed-time';

export type OnRevertMessage = (messageId: string, agentId?: string) => void;

interface Props {
  message: ChatMessage;
  /** The id of the group's call whose revert waits for a yes. A store, so that only the two rows concerned render. */
  confirming: Store<string | null>;
  onRevertMessage?: OnRevertMessage;
}

/** The right end of a call's title line: its state, and the way to put its change back. */
export function CallExtra({ message, confirming, onRevertMessage }: Props) {
  const { status, diffPatch, reverted, ts } = message;
  return (
    <span className="ml-auto flex shrink-0 items-center gap-1.5">
      {onRevertMessage && diffPatch && status === 'done' && !reverted && (
        <Revert message={message} confirming={confirming} onRevertMessage={onRevertMessage} />
      )}
      {status === 'streaming' ? (
        <>
          <ElapsedTime since={ts} />
          <LoaderCircle size={14} aria-label="running" className="animate-work text-accent" />
        </>
      ) : status === 'error' ? (
        <span className="text-sm text-danger-text">error</span>
      ) : (
        <CircleCheck size={14} strokeWidth={1.75} aria-label="done" className="text-success" />
      )}
    </span>
  );
}

function Revert({ message: { id, agentId }, confirming, onRevertMessage }: Required<Props>) {
  const isAsking = useStore(confirming, (asked) => asked === id);
  // The pressed button goes away, so the focus is handed to the one in its place.
  const [wasAnswered, setWasAnswered] = useState(false);
  const ask = () => {
    setWasAnswered(false);
    confirming.set(id);
  };
  const answer = (yes: boolean) => {
    setWasAnswered(true);
    confirming.set(null);
    if (yes) onRevertMessage(id, agentId);
  };
  if (!isAsking) {
    return (
      <Button
        size="sm"
        variant="ghost"
        icon={Undo2}
        title="Revert this file change"
        autoFocus={wasAnswered}
        className="gap-1 px-1.5 font-normal text-muted"
        onClick={ask}
      >
        Revert
      </Button>
    );
  }
  return (
    <span className="flex items-center">
      <span className="mr-1 text-sm text-danger-text">Revert?</span>
      {/* It appears under the pointer: the second half of a double click is no yes. */}
      <Button
        size="sm"
        variant="ghost"
        className="text-danger-text"
        onClick={({ detail }) => detail < 2 && answer(true)}
      >
        Yes
      </Button>
      <Button size="sm" variant="ghost" autoFocus onClick={() => answer(false)}>
        No
      </Button>
    </span>
  );
}
