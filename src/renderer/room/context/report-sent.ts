import { SPACE_CHANNEL_ID } from '../../../common/message-kinds';
import type { PloveExtras } from '../../../common/room-events';
import { trackRoomPloveSent } from '../../lib/analytics';

/** Hands the shape of a message, never its words, to the analytics hook. */
export function reportSent(
  roomId: string,
  { text, agentId, extras }: { text: string; agentId?: string; extras?: PloveExtras | null },
  targetAgentIds?: string[],
): void {
  const { space, attachmentIds, docIds, memory } = extras ?? {};
  const isPost = agentId === SPACE_CHANNEL_ID;
  const direct = agentId || space ? 'agent' : 'broadcast';
  trackRoomPloveSent({
    roomId,
    channel: isPost || space?.origin === 'space' ? 'space' : direct,
    agentId: isPost ? undefined : agentId,
    targetAgentIds,
    textLength: text.length,
    attachmentCount: (attachmentIds?.length ?? 0) + (docIds?.length ?? 0),
    hasMemoryOverride: Boolean(memory),
    isHandoff: Boolean(space?.handoff),
  });
}
