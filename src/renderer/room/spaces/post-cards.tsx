import { MessageCards } from '../../chat/message/message-cards';
import { PlanActions, PlanStatusBadge } from '../../chat/message/plan';
import { CardRefusalNote } from '../context/card-refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { isStoppedAgent, lockReason } from '../context/room-view';
import { useSpace } from './space-context';
import type { AgentEntry } from './space-entry';

/** What the agent made for people on the way to its post, as in its own chat. */
export function PostCards({ entry: { agentId, content, cards } }: { entry: AgentEntry }) {
  const { roomId } = useSpace();
  const { handleAnswerQuestions, approvePlan, dismissPlan } = useRoomContext();
  const mayDirect = useRoomValue((view) => lockReason(view, agentId) === null);
  const isStopped = useRoomValue(({ agents }) => isStoppedAgent(agents, agentId));
  const isBusy = useRoomValue(({ statusByAgent }) => statusByAgent[agentId] === 'running');
  // What waits for an answer stands below the rest.
  const ordered = cards?.toSorted((a, b) => Number('questions' in a) - Number('questions' in b));
  return ordered?.map((message) => (
    <div key={message.id} className="max-w-140">
      <MessageCards
        message={message}
        content={content}
        roomId={roomId}
        canApprovePlan={mayDirect}
        onAnswerQuestions={mayDirect && !isStopped ? handleAnswerQuestions : undefined}
      />
      <PlanActions
        message={message}
        agentBusy={isBusy}
        canApprove={mayDirect}
        onApprove={(messageId) => approvePlan(messageId, agentId)}
        onDismiss={dismissPlan}
      />
      {message.planStatus && message.planStatus !== 'pending' && (
        <div className="mt-1.5 flex">
          <PlanStatusBadge status={message.planStatus} />
        </div>
      )}
      <CardRefusalNote messageId={message.id} />
    </div>
  ));
}
