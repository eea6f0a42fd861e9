import type { ChatMessage } from '../../../common/chat';
import { isRoomNote, isSpaceMessage } from '../../../common/message-kinds';
import { ROOM_CHAT_COLUMN_CLASS } from '../../kit/chat-column';
import { dynamic } from '../../kit/dynamic';
import { cn } from '../../lib/cn';
import { useRoomContext, useRoomValue } from '../context/room-context';
import type { RoomView } from '../context/room-view';
import { useSending } from '../context/use-sending';
import { AgentChips } from './agent-chips';
import { AgentTranscript } from './agent-transcript';
import { ChatSkeleton } from './chat-skeleton';
import { ComposerArea } from './composer-area';
import { AgentDriverNotice } from './selected-driver-controls';
import { useIsTile } from './tile';

/** Decoration: the chat does without it if it can't be loaded. */
const NuvraLetterbloom = dynamic<{ className?: string }>(
  () =>
    import('../wordmark/nuvra-letterbloom').then(
      (module) => module.NuvraLetterbloom,
      () => () => null,
    ),
  { loading: () => null },
);

/** What there is to read in the selected agent's chat: "unknown" until the room or its offline copy has told. */
function chatContent({ selectedAgent, messages, isLive, ...room }: RoomView): 'unknown' | 'empty' | 'messages' {
  const id = selectedAgent?.id;
  const isOwn = (message: ChatMessage) =>
    !isRoomNote(message) && (id ? !message.agentId || message.agentId === id : !isSpaceMessage(message));
  const asks = room.pendingApprovals.some(({ agentId }) => agentId === id);
  const hasMore = id ? room.hasMoreByAgent[id] : room.hasMoreHistory;
  if (asks || messages.some(isOwn) || hasMore || room.loadingOlderHistory) {
    return 'messages';
  }
  return isLive || id ? 'empty' : 'unknown';
}

/** The selected agent's chat. While there is nothing to read its composer, always the same one, stands in the middle. */
export function AgentChat() {
  const { selectedAgent } = useRoomContext();
  const isSending = useSending().some(({ agentId }) => agentId === selectedAgent?.id);
  const known = useRoomValue(chatContent);
  const content = isSending ? 'messages' : known;
  const isTile = useIsTile();
  const isEmpty = content === 'empty' && !isTile;
  return (
    <div className={cn('relative flex min-h-0 flex-1 flex-col', isEmpty && 'overflow-y-auto')}>
      {content !== 'unknown' && !isEmpty && <AgentTranscript agentId={selectedAgent?.id ?? null} />}
      {content === 'unknown' && <ChatSkeleton />}
      {/* A share of the page, not of what is left of it: the composer stays in place when something appears under it. */}
      {isEmpty && (
        <div
          className={cn(ROOM_CHAT_COLUMN_CLASS, 'flex min-h-6 shrink basis-[calc(50%+12px)] items-end overflow-hidden')}
        >
          <NuvraLetterbloom className="max-h-full @max-md:hidden" />
        </div>
      )}
      {isTile && <AgentChips />}
      <div className="relative">
        {!isTile && <AgentDriverNotice agent={selectedAgent} />}
        <ComposerArea tall={isEmpty} />
      </div>
    </div>
  );
}
