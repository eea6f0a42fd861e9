import { useEffect, useEffectEvent, useRef } from 'react';
import { useRoomContext } from '../context/room-context';

/** Calls `onSent` each time the person has sent something in that agent's chat: a text, or answers to its questions. */
export function useOnSent(agentId: string | null, onSent: () => void): void {
  const { lastSent } = useRoomContext();
  const seen = useRef(lastSent);
  const notify = useEffectEvent(() => lastSent?.chat === agentId && onSent());
  useEffect(() => {
    if (seen.current !== lastSent) notify();
    seen.current = lastSent;
  }, [lastSent]);
}
