import { createContext, type ReactNode, useContext, useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { isForAgent } from '../timeline/for-agent';

/** When people last wrote to each agent. */
export const LastAskedContext = createContext<ReadonlyMap<string | undefined, number>>(new Map());

export function LastAsked({ messages, children }: { messages: ChatMessage[]; children: ReactNode }) {
  const times = useMemo(() => new Map(messages.filter(isForAgent).map(({ agentId, ts }) => [agentId, ts])), [messages]);
  return <LastAskedContext value={times}>{children}</LastAskedContext>;
}

/** Whether the agent no longer waits for an answer to this message: people have written to it since. */
export const useIsPast = ({ agentId, ts }: ChatMessage): boolean =>
  (useContext(LastAskedContext).get(agentId) ?? 0) > ts;
