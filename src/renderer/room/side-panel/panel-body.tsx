import { Plus } from 'lucide-react';
import type { Ref } from 'react';
import { useRoomContext } from '../context/room-context';
import { useTeamNav } from '../spaces/team-nav';
import { AgentsSection } from './agents-section';
import { OrchestrationBatchPanel } from './batch-panel';
import { DmSection } from './dm-section';
import { DASHED_BUTTON_CLASS } from './nav-row';
import { SpacesSection } from './spaces-section';
import { useRoomNavigation } from './use-room-navigation';

/** What the side panel holds under its header, as a column and as a sheet. */
export function PanelBody({ listRef }: { listRef?: Ref<HTMLElement> }) {
  const { roomId, canAddAgents } = useRoomContext();
  const nav = useTeamNav();
  const { addAgent } = useRoomNavigation();
  return (
    <>
      <nav
        ref={listRef}
        aria-label="Spaces, agents and direct messages"
        className="relative isolate min-h-0 flex-1 overflow-y-auto px-2 py-1.5"
      >
        <SpacesSection />
        <AgentsSection />
        {nav && (
          <>
            <hr className="mx-2 my-1 border-line" />
            <DmSection nav={nav} />
          </>
        )}
      </nav>
      <OrchestrationBatchPanel roomId={roomId} />
      {canAddAgents && (
        <footer className="p-2">
          <button type="button" onClick={addAgent} className={DASHED_BUTTON_CLASS}>
            <Plus size={14} strokeWidth={2} />
            Add agent
          </button>
        </footer>
      )}
    </>
  );
}
