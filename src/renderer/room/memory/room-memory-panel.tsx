/*
 * Draws the room's memory drawer, whose tabs differ by scope: the room's own, the workspace's with
 * the agent's repository, the person's, and the selected agent's last run. Socket events raise one
 * counter, which refetches the room's policy and is passed to the memory lists. Receipts are a
 * live resource of their own and reload separately. The role in the room decides who may write
 * room memory, while membership of the workspace decides which tabs and links are offered.
 */
import { ArrowUpRight } from 'lucide-react';
import { useReducer, useState } from 'react';
import { fetchRoomAutoMemory } from '../../api/memories';
import { ButtonLink } from '../../kit/button-link';
import { Label } from '../../kit/label';
import { RightOverlay } from '../../kit/right-overlay';
import { Tabs } from '../../kit/tabs';
import { useOnceOnView } from '../../lib/on-view';
import { useRefreshed } from '../../lib/use-refreshed';
import { knowledgeHref } from '../../navigation/knowledge-href';
import { useOrgs } from '../../state/orgs-store';
import { repoName } from '../../widgets/memory/memory-labels';
import { ScopeMemoryPanel } from '../../widgets/memory/scope-memory-panel';
import { useMemoryService } from '../../widgets/memory/use-memory-service';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { useRoomEvent } from '../context/use-live-resource';
import { AutoRemember } from './auto-remember';
import { LastRun } from './last-run';
import { useLiveReceipts } from './room-receipts';

type Tab = 'room' | 'workspace' | 'mine' | 'agent';

/**
 * `as const` keeps the ids as literals, which lets them fit `Tab` when they are spread into the
 * tabs of someone who is no guest.
 */
const MEMBERS_TABS = [
  { id: 'workspace', label: 'Workspace' },
  { id: 'mine', label: 'Mine' },
] as const;

/** The memories that the open room's agents draw on, and those that the selected agent's last run received. */
export function RoomMemoryPanel({ orgId, onClose }: { orgId: string; onClose: () => void }) {
  const { roomId, selectedAgent: agent } = useRoomContext();
  // Until the role is known nobody can edit, so a viewer isn't briefly offered controls that then
  // vanish.
  const canEdit = useRoomValue(({ myRole, isRoleKnown }) => isRoleKnown && myRole !== 'viewer');
  // An empty list isn't taken as proof of being a guest. With `orgId` "o", a list with only "x"
  // makes a guest, and an empty list doesn't.
  const orgs = useOrgs();
  // A room's guest has that room's memory and no other.
  const isGuest = orgs.length > 0 && !orgs.some(({ id }) => id === orgId);
  // The tab is also the `key` of the scrolling body, so a switch mounts that body anew: scroll
  // position and the state of the panels within don't carry over.
  const [tab, setTab] = useState<Tab>('room');
  // The number itself means nothing; only its change does.
  const [refreshKey, refresh] = useReducer((count: number) => count + 1, 0);
  const policy = useRefreshed(roomId, () => fetchRoomAutoMemory(orgId, roomId), refreshKey);
  // Without an agent the `null` keeps the key empty, as there is no run to ask about. The limit
  // holds for the fetch: receipts that arrive later are put in front, so readers take the first
  // entry and must not count on there being just one.
  const receipts = useLiveReceipts(agent ? orgId : null, { agentId: agent?.id, limit: 1 });
  // The counter doesn't reach the receipts, so they need a reload of their own. A change in memory
  // can make the last run's receipt stale.
  const onMemoryChanged = useOnceOnView(() => {
    refresh();
    void receipts.reload();
  });
  useRoomEvent('memory-updated', onMemoryChanged);
  useRoomEvent('memory-proposal', onMemoryChanged);
  // What was announced while the connection was down is lost.
  useRoomEvent('room-snapshot', refresh);

  // `??` falls back to the origin only for a missing value. If neither is there, the repository
  // section is left out and no default is passed for promoting.
  const repoUrl = agent?.repoUrl ?? agent?.originUrl;
  const hasService = useMemoryService(orgId);
  // Both prop sets carry the same `refreshKey`, so a list in any tab follows the counter.
  const list = { orgId, refreshKey };
  // Workspace and repository memory can only be read here, even by someone who may edit the room,
  // and proposals are left out.
  const readOnly = { ...list, canWrite: false, includeProposed: false };
  return (
    <RightOverlay
      title="Memory"
      subtitle={`${hasService ? 'Supermemory-backed context' : 'Context'} for this room's agents`}
      onClose={onClose}
      headerRight={
        !isGuest && (
          <ButtonLink href={knowledgeHref(orgId)} variant="ghost" size="sm" icon={ArrowUpRight}>
            Knowledge
          </ButtonLink>
        )
      }
    >
      <div className="shrink-0 border-b border-line px-1.5 *:-mb-px">
        <Tabs<Tab>
          label="Memory"
          active={tab}
          onChange={setTab}
          tabs={[
            { id: 'room', label: 'Room' },
            ...(isGuest ? [] : MEMBERS_TABS),
            { id: 'agent', label: 'Agent', count: receipts.data?.[0]?.stale ? 1 : 0 },
          ]}
        />
      </div>
      <div key={tab} data-whole className="min-h-0 flex-1 overflow-y-auto">
        <div className="flex flex-col gap-3 p-4">
          {tab === 'room' && (
            <>
              <AutoRemember orgId={orgId} roomId={roomId} policy={policy} canEdit={canEdit} />
              <ScopeMemoryPanel
                {...list}
                query={{ room: roomId }}
                writeScope={{ scope: 'room', scopeId: roomId }}
                writeLabel="Add room memory"
                canWrite={canEdit}
                promotable={!isGuest}
                defaultRepoUrl={repoUrl}
                emptyTitle="No room memory yet"
              />
            </>
          )}
          {tab === 'workspace' && (
            <>
              <Label>Workspace</Label>
              <ScopeMemoryPanel {...readOnly} query={{ shared: true }} emptyTitle="No workspace memory" />
              {repoUrl && (
                <>
                  <Label className="mt-2 truncate">This repository · {repoName(repoUrl)}</Label>
                  <ScopeMemoryPanel
                    {...readOnly}
                    query={{ repo: repoUrl, repoScope: true }}
                    emptyTitle="No repository memory"
                  />
                </>
              )}
            </>
          )}
          {tab === 'mine' && (
            <ScopeMemoryPanel
              {...list}
              query={{ mine: true }}
              writeScope={{ scope: 'user' }}
              writeLabel="Add personal memory"
              canWrite
              emptyTitle="Nothing personal yet"
            />
          )}
          {tab === 'agent' &&
            (agent ? (
              <LastRun agentLabel={agent.label} receipts={receipts} />
            ) : (
              <p className="text-muted">Select an agent to see what memory its last run used.</p>
            ))}
        </div>
      </div>
    </RightOverlay>
  );
}
