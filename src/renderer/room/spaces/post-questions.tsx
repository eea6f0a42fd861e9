import { ClarifyingQuestionsCard } from '../../chat/message/clarifying-questions-card';
import { CardRefusalNote } from '../context/card-refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { isStoppedAgent, lockReason } from '../context/room-view';
import type { AgentEntry } from './space-entry';

/** What the agent wants to know before it goes on: to answer while it waits, else only to read. */
export function PostQuestions({ entry: { agentId, cards = [], awaitsAnswers } }: { entry: AgentEntry }) {
  const { handleAnswerQuestions } = useRoomContext('handleAnswerQuestions');
  const mayAnswer = useRoomValue(
    (view) => lockReason(view, agentId) === null && !isStoppedAgent(view.agents, agentId ?? null),
  );
  return cards.map(({ id, questions = [] }) =>
    awaitsAnswers && mayAnswer ? (
      <div key={id} className="max-w-140">
        <ClarifyingQuestionsCard messageId={id} questions={questions} onAnswerQuestions={handleAnswerQuestions} />
        <CardRefusalNote messageId={id} />
      </div>
    ) : (
      <p
        key={id}
        className="mt-1 border-l-2 border-line-strong pl-2.5 wrap-anywhere whitespace-pre-line text-secondary"
      >
        {questions.map(({ question }) => question).join('\n')}
      </p>
    ),
  );
}
