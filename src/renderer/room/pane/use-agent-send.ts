/*
 * Ties an agent's composer to its room: the focus comes back once something was sent in that
 * agent's chat, and texts for Ardix are accepted only while this agent is the selected one.
 */
import type { RefObject } from 'react';
import type { PloveInputHandle } from '../composer/plove-input';
import type { Written } from '../context/handoff';
import { useRoomContext } from '../context/room-context';
import { useArdixContext } from './use-ardix-context';
import { useOnSent } from './use-on-sent';

/** Sending from an agent's composer, to which the focus returns after each step. */
export function useAgentSend(composer: RefObject<PloveInputHandle | null>, agentId: string | null) {
  const { sendFromAgentComposer, selectedAgentId } = useRoomContext();
  useOnSent(agentId, () => composer.current?.focus());
  useArdixContext(composer, agentId === selectedAgentId);
  // The room's own answer goes back to the composer unchanged, with the agent's id already filled
  // in.
  return (written: Written): boolean => sendFromAgentComposer(agentId, written);
}
