import { createContext, type ReactNode, useContext } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { useInStretches } from '../../lib/in-stretches';
import { readAnswers } from '../timeline/answers';
import { isForAgent } from '../timeline/for-agent';

/** What was written to agents, the oldest first. */
const AskedContext = createContext<ChatMessage[]>([]);

const askedIn = (messages: readonly ChatMessage[]) => messages.filter(isForAgent);

export function LastAsked({ messages, children }: { messages: ChatMessage[]; children: ReactNode }) {
  return <AskedContext value={useInStretches(messages, askedIn)}>{children}</AskedContext>;
}

const useAskedSince = ({ agentId, ts }: ChatMessage) =>
  useContext(AskedContext).filter((asked) => asked.agentId === agentId && asked.ts > ts);

/** Whether the agent no longer waits for an answer to this message: it was written to since. */
export const useIsPast = (message: ChatMessage): boolean => useAskedSince(message).length > 0;

/** Whether somebody has answered all of its questions. */
export const useIsAnswered = (message: ChatMessage): boolean => {
  const { questions = [] } = message;
  return useAskedSince(message).some(({ content }) => readAnswers(content, questions)?.length === questions.length);
};
