import { type RefObject, useCallback, useEffect, useMemo, useRef } from 'react';
import type { ToolApprovalRequest } from '../../../common/chat';
import { agentHref } from '../../../common/room-link';
import { ChatPanel } from '../../chat/chat-panel';
import { lightUp } from '../../chat/list/light-up';
import type { RowScrollerHandle } from '../../chat/list/row-scroller';
import { useNoticesSeen } from '../../state/notifications';
import { CardRefusalNote } from '../context/card-refusal-note';
import { useLinkedMessage } from '../context/linked-message';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { isStoppedAgent } from '../context/room-view';
import { useSending } from '../context/use-sending';
import { resolveAgentRunStatus } from '../live/agent-status';
import { useRoomReceipts } from '../memory/room-receipts';
import { useSpace } from '../spaces/space-context';
import { ChatDecisions, RoomApproval } from './room-approval';
import { useIsTile } from './tile';
import { useLockReason } from './use-lock-reason';
import { useOnSent } from './use-on-sent';

const drawRefusal = (messageId: string) => <CardRefusalNote messageId={messageId} />;
const drawApproval = (request: ToolApprovalRequest) => <RoomApproval request={request} />;

/** Whoever comes for a request sees it, wherever in the chat they have read before. */
function useSoughtApproval(agentId: string | null, scroller: RefObject<RowScrollerHandle | null>): void {
  const { messages, setSoughtApprovalId } = useRoomContext();
  const sought = useRoomValue(({ pendingApprovals, soughtApprovalId }) =>
    pendingApprovals.find((request) => request.id === soughtApprovalId && request.agentId === agentId),
  );
  useEffect(() => {
    if (!sought) return;
    const frame = requestAnimationFrame(() => {
      const own = messages.filter((message) => message.agentId === agentId);
      const holder = own.find(({ approval }) => approval?.id === sought.id);
      // At the end the chat goes on following what comes.
      if (!holder || holder === own.at(-1) || !scroller.current?.reveal(holder.id)) scroller.current?.toEnd();
      setSoughtApprovalId(null);
    });
    return () => cancelAnimationFrame(frame);
  }, [sought, messages, agentId, scroller, setSoughtApprovalId]);
}

/** The conversation with one agent or, without one, that of the room, with what the person may do in it. */
export function AgentTranscript({ agentId }: { agentId: string | null }) {
  const room = useRoomContext();
  const { loadOlderHistory } = room;
  const status = useRoomValue((room) => {
    const agent = room.agents.find(({ id }) => id === agentId);
    return room.isLive ? resolveAgentRunStatus(agent, room.statusByAgent) : 'idle';
  });
  const statusDetail = useRoomValue(({ statusDetailByAgent }) => statusDetailByAgent[agentId ?? '']);
  const hasMore = useRoomValue(({ hasMoreByAgent, hasMoreHistory }) =>
    agentId ? (hasMoreByAgent[agentId] ?? false) : hasMoreHistory,
  );
  const allSending = useSending();
  const sending = useMemo(
    () => allSending.filter((message) => (message.agentId ?? null) === agentId),
    [allSending, agentId],
  );
  const { avatarFor } = useSpace();
  const memoryReceipts = useRoomReceipts();
  const mayDirect = useLockReason(agentId ?? undefined) === null;
  const isStopped = useRoomValue(({ agents }) => isStoppedAgent(agents, agentId));
  const revert = (messageId: string, from = agentId ?? '') => room.revertChanges({ messageId, agentId: from });
  const scroller = useRef<RowScrollerHandle>(null);
  useOnSent(agentId, () => scroller.current?.toEnd());
  const linked = useLinkedMessage();
  const isHere = linked && room.messages.some(({ id, agentId: of }) => id === linked.id && of === agentId);
  useEffect(() => {
    if (!linked || !isHere) return;
    const frame = requestAnimationFrame(() => {
      lightUp(scroller.current?.reveal(linked.id), linked.words);
      linked.done();
    });
    return () => cancelAnimationFrame(frame);
  }, [linked, isHere]);
  useSoughtApproval(agentId, scroller);
  useNoticesSeen(agentHref(room.roomId, agentId ?? ''));
  return (
    <ChatDecisions agentId={agentId}>
      <ChatPanel
        scroller={scroller}
        messages={room.messages}
        sending={sending}
        agents={room.agents}
        filterAgentId={agentId}
        roomId={room.roomId}
        orgId={room.roomInfo?.orgId}
        memoryReceipts={memoryReceipts}
        agentStatus={status}
        agentStatusDetail={statusDetail}
        avatarFor={avatarFor}
        canApprovePlan={mayDirect}
        onApprovePlan={(messageId, from = agentId ?? '') => room.approvePlan(messageId, from)}
        onDismissPlan={room.dismissPlan}
        onAnswerQuestions={mayDirect && !isStopped ? room.handleAnswerQuestions : undefined}
        onRevertMessage={mayDirect ? revert : undefined}
        pendingApprovals={room.pendingApprovals}
        drawApproval={drawApproval}
        drawRefusal={drawRefusal}
        compact={useIsTile()}
        hasMoreHistory={hasMore}
        loadingOlderHistory={room.loadingOlderHistory}
        loadOlderHistory={useCallback(() => loadOlderHistory(agentId ?? undefined), [loadOlderHistory, agentId])}
      />
    </ChatDecisions>
  );
}
