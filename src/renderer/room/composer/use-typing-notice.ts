import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';

/** While somebody types, the others are told this often at most. */
const TYPING_THROTTLE_MS = 1500;
/** Who hasn't typed for so long has stopped. */
const TYPING_IDLE_STOP_MS = 2000;

interface Options {
  agentId?: string;
  connected: boolean;
  onTyping?: (agentId: string) => void;
  onTypingStop?: (agentId?: string) => void;
}

export interface TypingNotice {
  bump(): void;
  stop(): void;
}

/** Tells the others that this person is typing. */
export function useTypingNotice(options: Options): TypingNotice {
  const latest = useRef(options);
  useLayoutEffect(() => {
    latest.current = options;
  });

  const notice = useMemo(() => {
    /** Who was told, when, and how to tell them that it is over. */
    let active: { at: number; stop?: Options['onTypingStop']; agentId: string } | null = null;
    let idle: ReturnType<typeof setTimeout> | undefined;
    const stop = () => {
      clearTimeout(idle);
      active?.stop?.(active.agentId);
      active = null;
    };
    return {
      bump() {
        const { agentId, connected, onTyping, onTypingStop } = latest.current;
        if (!agentId || !onTyping || !connected) return;
        if (!active || Date.now() - active.at >= TYPING_THROTTLE_MS) {
          active = { at: Date.now(), stop: onTypingStop, agentId };
          onTyping(agentId);
        }
        clearTimeout(idle);
        idle = setTimeout(stop, TYPING_IDLE_STOP_MS);
      },
      stop,
    };
  }, []);

  const { agentId, connected } = options;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a notice belongs to one agent and one connection
  useEffect(() => notice.stop, [notice, agentId, connected]);
  return notice;
}
