import type { RefObject } from 'react';
import type { PloveInputHandle } from '../composer/plove-input';
import { useRoomContext } from '../context/room-context';
import { useOnSent } from './use-on-sent';
import { useQuotingSend } from './use-quoting-send';

/** Sending from an agent's composer, to which the focus returns after each step. Give the answer to `AgentComposer`. */
export function useAgentSend(composer: RefObject<PloveInputHandle | null>, agentId: string | null) {
  const { sendFromAgentComposer, selectedAgentId } = useRoomContext('sendFromAgentComposer', 'selectedAgentId');
  useOnSent(agentId, () => composer.current?.focus());
  const { preview, onSend } = useQuotingSend(composer, agentId === selectedAgentId, (written, onGivenBack) =>
    sendFromAgentComposer(agentId, written, onGivenBack),
  );
  return { preview, onSend };
}
