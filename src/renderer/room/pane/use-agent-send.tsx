/*
 * Holds at most one handed-over text for an agent's composer and shows it as a card until it is
 * sent or removed. A text arrives through the Ardix subscription, is kept only if this composer is
 * on view and its agent selected, and goes out quoted above what the person wrote.
 */
import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import { type ArdixContext, onArdixContext } from '../../chat/ardix/ardix-context';
import { ArdixContextCard } from '../../chat/ardix/ardix-context-card';
import { useOnView } from '../../lib/on-view';
import type { PloveInputHandle } from '../composer/plove-input';
import type { Written } from '../context/handoff';
import { useRoomContext } from '../context/room-context';
import { useOnSent } from './use-on-sent';

/**
 * With the m flag `^` matches at every line start, so "a\nb" becomes "> a\n> b". Blank lines get
 * the mark too, which keeps several paragraphs in one quote.
 */
const quoted = ({ snippet }: ArdixContext) => snippet.replace(/^/gm, '> ');

/**
 * Sending from an agent's composer, with the text that "Ask Ardix" has handed over quoted in front. The focus returns to
 * the composer after each step. Give the answer to `AgentComposer`.
 */
export function useAgentSend(composer: RefObject<PloveInputHandle | null>, agentId: string | null) {
  const { sendFromAgentComposer, selectedAgentId } = useRoomContext('sendFromAgentComposer', 'selectedAgentId');
  const [context, setContext] = useState<ArdixContext | null>(null);
  const focus = () => composer.current?.focus();
  const changeContext = (next: ArdixContext | null) => {
    setContext(next);
    focus();
  };
  const isOnView = useOnView();
  const take = useEffectEvent((next: ArdixContext) => isOnView && agentId === selectedAgentId && changeContext(next));
  // Subscribes once per mount; the effect event still sees the current view and selection.
  useEffect(() => onArdixContext((next) => take(next)), []);
  useOnSent(agentId, focus);

  return {
    preview: context && <ArdixContextCard context={context} onRemove={() => changeContext(null)} />,
    onSend(written: Written): boolean {
      const text = context ? `${quoted(context)}\n\n${written.text}` : written.text;
      // A context that was pinned in the meantime wins over the one being put back.
      const restore = () => setContext((newer) => newer ?? context);
      // A refused send leaves the card in place, so the quote isn't lost.
      if (!sendFromAgentComposer(agentId, { ...written, text }, restore)) return false;
      setContext(null);
      return true;
    },
  };
}
