import { createContext, memo, type ReactNode, useContext } from 'react';
import type { ChatMessage, ToolApprovalRequest } from '../../../common/chat';
import { cn } from '../../lib/cn';
import type { ModelProvider } from '../../widgets/logos/model-provider-logo';
import { AssistantTurn } from '../message/assistant-turn';
import { MessageBubble, type MessagePlace, type SenderAvatar } from '../message/message-bubble';
import { SLACK_INDENT } from '../message/slack-row';
import { TodoCard } from '../message/todo-card';
import { sameRow, type TranscriptRow } from './transcript-rows';

interface AgentFacts {
  label: string;
  modelId?: string;
  provider?: ModelProvider;
}

export type DrawApproval = (request: ToolApprovalRequest) => ReactNode;

/** What all rows of a transcript share. */
export interface TranscriptPlace extends Omit<MessagePlace, 'agentLabel'> {
  agent: (id?: string) => AgentFacts | undefined;
  avatarFor?: (userId: string | undefined, name: string) => SenderAvatar;
  drawApproval?: DrawApproval;
  /** Draws why something wasn't done that was pressed on the card of that message. */
  drawRefusal?: (messageId: string) => ReactNode;
}

export const TranscriptPlaceContext = createContext<TranscriptPlace>({ agent: () => undefined });

export const Row = memo(
  function Row({ row }: { row: TranscriptRow }) {
    return (
      // Contained, so that a change in one row leaves the others alone. The margin is for the focus ring.
      <div data-row={row.key} className="contain-content [overflow-clip-margin:8px]">
        <RowContent row={row} />
        {row.item.type === 'message' && <CardRefusal message={row.item.message} />}
      </div>
    );
  },
  (before, next) => sameRow(before.row, next.row),
);

function RowContent({ row }: { row: TranscriptRow }) {
  const { item, agentId, turn, showAvatar, receipt, isUnfinished, questions } = row;
  const { agent, avatarFor, drawApproval: _, drawRefusal: __, ...place } = useContext(TranscriptPlaceContext);
  const { label, modelId, provider } = agent(agentId) ?? {};
  const shared = { ...place, agentLabel: label, modelId, provider, showAvatar, memoryReceipt: receipt };
  if (turn) return <AssistantTurn {...shared} items={[item]} turn={turn} />;
  if (item.type === 'todos') {
    return (
      <div className={cn(SLACK_INDENT, 'pt-3')}>
        <TodoCard message={item.message} agentLabel={label} agentBusy={place.agentBusy} />
      </div>
    );
  }
  // A run of tool calls always makes a turn.
  if (item.type === 'tools') return null;
  if (item.message.approval) return <ApprovalRow request={item.message.approval} />;
  const { role, senderUserId, senderName } = item.message;
  return (
    <MessageBubble
      {...shared}
      message={item.message}
      hideThinking={item.thinkingMoved}
      showCopy={!isUnfinished}
      answered={questions}
      senderAvatar={role === 'user' ? avatarFor?.(senderUserId, senderName || 'User') : undefined}
    />
  );
}

/** Of a plan or of questions. */
function CardRefusal({ message: { id, planStatus, questions } }: { message: ChatMessage }) {
  const { drawRefusal } = useContext(TranscriptPlaceContext);
  const isCard = Boolean(planStatus || questions?.length);
  return isCard && drawRefusal && <div className={SLACK_INDENT}>{drawRefusal(id)}</div>;
}

/** What an agent asks to be allowed. */
export function ApprovalRow({ request }: { request: ToolApprovalRequest }) {
  const { drawApproval } = useContext(TranscriptPlaceContext);
  return drawApproval && <div className={cn(SLACK_INDENT, 'pt-3')}>{drawApproval(request)}</div>;
}
