import { type RefObject, useEffect, useEffectEvent } from 'react';
import { HANDOFF_EVENT } from '../../chat/message/nuvra-reply';
import { listen } from '../../lib/listen';
import type { PloveInputHandle } from '../composer/plove-input';
import { useRoomContext } from '../context/room-context';
import { useIsAddressed } from './tile';

/** An answer of Ardix can be sent on: it becomes the next text to the selected agent of the room on view. */
export function useHandoffDraft(composer: RefObject<PloveInputHandle | null>, agentId: string | undefined): void {
  const { selectedAgentId } = useRoomContext();
  const isAddressed = useIsAddressed();
  const take = useEffectEvent((detail: unknown) => {
    const isMeant = isAddressed() && (agentId ?? null) === selectedAgentId;
    if (isMeant && typeof detail === 'string' && detail.trim()) composer.current?.draft(detail);
  });
  useEffect(() => listen(window, { [HANDOFF_EVENT]: ({ detail }) => take(detail) }), []);
}
