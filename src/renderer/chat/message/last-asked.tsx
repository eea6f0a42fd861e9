import { createContext, type ReactNode, useContext, useMemo } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { isForAgent } from '../timeline/for-agent';

/** When each agent was last written to. */
export const LastAskedContext = createContext<ReadonlyMap<string | undefined, number>>(new Map());

export function LastAsked({ messages, children }: { messages: ChatMessage[]; children: ReactNode }) {
  const times = useMemo(() => new Map(messages.filter(isForAgent).map(({ agentId, ts }) => [agentId, ts])), [messages]);
  return <LastAskedContext value={times}>{children}</LastAskedContext>;
}

/** Whether the agent no longer waits for an answer to this message: it was written to since. */
export const useIsPast = ({ agentId, ts }: ChatMessage): boolean =>
  (useContext(LastAskedContext).get(agentId) ?? 0) > ts;
