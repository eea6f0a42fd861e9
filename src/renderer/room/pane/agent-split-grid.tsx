import { useEffect, useRef } from 'react';
import { cn } from '../../lib/cn';
import { ErrorNote } from '../context/refusal-note';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { agentCountOf } from '../context/room-view';
import { MAX_VISIBLE_SPLIT_PANES } from '../context/split-panes';
import { AgentPane } from './agent-pane';
import { ChatSkeleton } from './chat-skeleton';
import { firstError } from './composer-area';

/** By the number of panes, as far as the page is wide enough. A third one under two others has their width. */
const COLUMNS = [
  '',
  '',
  '@3xl:grid-cols-2',
  '@3xl:grid-cols-2 @3xl:*:last:col-span-2 @5xl:grid-cols-3 @5xl:*:last:col-span-1',
  '@2xl:grid-cols-2',
];

/** Several agents side by side, each with its own chat. */
export function AgentSplitGrid() {
  const { agents, visibleIds, enlargedId, turnedTo, setEnlargedId, handleHideSplitAgent } = useRoomContext();
  const error = useRoomValue(firstError);
  const visible = visibleIds.flatMap((id) => agents.find((agent) => agent.id === id) ?? []);
  const enlarged = visible.filter(({ id }) => id === enlargedId);
  const shown = enlarged.length > 0 ? enlarged : visible;
  const agentCount = useRoomValue(agentCountOf);
  const awaited = agents.length > 0 ? 0 : Math.min(visibleIds.length || agentCount, MAX_VISIBLE_SPLIT_PANES);

  // In a low or narrow window the panes stand below each other. Only the grid scrolls, not the page around it.
  const grid = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const panes = [...grid.current!.children] as HTMLElement[];
    const pane = panes.find(({ dataset }) => dataset.agent === turnedTo?.agentId);
    if (!pane) return;
    const frame = grid.current!.getBoundingClientRect();
    const { top, bottom } = pane.getBoundingClientRect();
    if (top < frame.top || bottom > frame.bottom) grid.current!.scrollTop += top - frame.top;
  }, [turnedTo]);

  return (
    <>
      <div
        ref={grid}
        className={cn(
          // The gaps are hairlines of the ground behind the panes.
          'grid min-h-0 flex-1 auto-rows-[minmax(20rem,1fr)] gap-px overflow-y-auto bg-line',
          COLUMNS[shown.length || awaited],
        )}
      >
        {Array.from({ length: awaited }, (_, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: they are all alike
          <div key={place} className="flex min-h-0 flex-col bg-page">
            <div className="h-10 shrink-0 border-b border-line" />
            <ChatSkeleton />
          </div>
        ))}
        {shown.map((agent) => (
          <AgentPane
            key={agent.id}
            agent={agent}
            isEnlarged={enlarged.length > 0}
            onEnlarge={() => setEnlargedId(enlarged.length > 0 ? null : agent.id)}
            onClose={visible.length > 1 ? () => handleHideSplitAgent(agent.id) : undefined}
          />
        ))}
      </div>
      <ErrorNote text={error} className="border-t border-line px-4 py-2" />
    </>
  );
}
