import { Archive, Plus } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { isIntegratorAgent } from '../../../common/message-kinds';
import { compareNames } from '../../../common/names';
import type { RoomAgent } from '../../../common/rooms';
import { ChevronIcon } from '../../kit/chevron-icon';
import { UserAvatar } from '../../kit/user-avatar';
import { useRoomContext } from '../context/room-context';
import { type ShownAgentStatus, shownAgentStatus, WISHES } from '../live/agent-status';
import { useSpace } from '../spaces/space-context';
import { type ChannelUnread, sumUnread } from '../spaces/unread';
import { useShownSpace } from '../spaces/use-space-controller';
import { AgentRow, BusyMark } from './agent-row';
import { groupAgents } from './group-agents';
import { DASHED_BUTTON_CLASS, GroupLabel, navRowClass } from './nav-row';
import { PanelSection } from './panel-section';
import { UnreadPill } from './unread-pill';
import { useRoomNavigation } from './use-room-navigation';

export function AgentsSection() {
  const room = useRoomContext();
  const { isLive, canManage, canAddAgents } = room;
  const { agents, myUserId, avatarFor } = useSpace();
  const { unread } = useShownSpace();
  const { activeAgentId, selectAgent, addAgent } = useRoomNavigation();

  const { mine, teammates, archived } = groupAgents(agents, myUserId);
  const live = agents.filter(({ status }) => status !== 'stopped');
  const groups = teammates
    .map((group) => ({ ...group, ...avatarFor(group.userId, group.agents[0]?.createdByName ?? 'Teammate') }))
    .sort((a, b) => compareNames(a.name, b.name));
  const statusesOf = (some: RoomAgent[]) => some.map((agent) => shownAgentStatus(agent, room));
  const statuses = statusesOf(live);
  const waiting = statuses.filter((status) => WISHES[status]).length;
  const working = statuses.filter((status) => status === 'running').length;
  const unreadIn = (some: RoomAgent[]) =>
    sumUnread(
      unread,
      some.map(({ id }) => id),
    );
  const holdsActive = (some: RoomAgent[]) => some.some(({ id }) => id === activeAgentId);

  const row = (agent: RoomAgent) => (
    <AgentRow
      key={agent.id}
      agent={agent}
      active={agent.id === activeAgentId}
      unread={unread[agent.id]}
      canStop={canManage && agent.status !== 'stopped' && live.length > 1 && !isIntegratorAgent(agent)}
      onSelect={() => selectAgent(agent.id)}
    />
  );
  return (
    <PanelSection
      id="agents"
      title={groups.length === 0 && mine.length > 0 ? 'Your agents' : 'Agents'}
      count={live.length}
      status={
        waiting > 0 ? <span className="text-warning-text">{waiting} waiting</span> : working > 0 && `${working} working`
      }
      addLabel="Add agent"
      onAdd={canAddAgents ? addAgent : undefined}
      badge={<UnreadPill unread={unreadIn(live)} />}
    >
      {isLive &&
        agents.length === 0 &&
        (canAddAgents ? (
          <button type="button" onClick={addAgent} className={DASHED_BUTTON_CLASS}>
            <Plus size={14} strokeWidth={2} />
            Add your first agent
          </button>
        ) : (
          <p className="px-2 py-1 text-sm text-muted">No agents yet.</p>
        ))}
      {groups.length > 0 && mine.length > 0 && <GroupLabel>Your agents</GroupLabel>}
      {mine.map(row)}
      {groups.length > 0 && <GroupLabel>Teammates' agents</GroupLabel>}
      {groups.map(({ userId, name, avatarUrl, agents }) => (
        <CollapsibleGroup
          key={userId}
          label={name}
          avatar={<UserAvatar name={name} seed={userId} avatarUrl={avatarUrl} size={20} />}
          count={agents.length}
          statuses={statusesOf(agents)}
          unread={unreadIn(agents)}
          containsActive={holdsActive(agents)}
        >
          {agents.map(row)}
        </CollapsibleGroup>
      ))}
      {archived.length > 0 && (
        <CollapsibleGroup
          label="Archived"
          avatar={<Archive size={14} className="mx-0.75 shrink-0 text-muted" />}
          count={archived.length}
          containsActive={holdsActive(archived)}
        >
          {archived.map(row)}
        </CollapsibleGroup>
      )}
    </PanelSection>
  );
}

interface GroupProps {
  label: string;
  avatar: ReactNode;
  count: number;
  statuses?: ShownAgentStatus[];
  unread?: ChannelUnread;
  containsActive: boolean;
  children: ReactNode;
}

/** Open while it holds the agent on view, until the person decides. */
function CollapsibleGroup({ label, avatar, count, statuses = [], unread, containsActive, children }: GroupProps) {
  const [chosen, setChosen] = useState<boolean>();
  const isOpen = chosen ?? containsActive;
  return (
    <>
      <button
        type="button"
        title={`${label} · ${count}`}
        aria-expanded={isOpen}
        onClick={() => setChosen(!isOpen)}
        className={navRowClass(false, 'h-8 gap-2')}
      >
        <ChevronIcon expanded={isOpen} size={12} sideways className="text-muted" />
        {avatar}
        <span className="min-w-0 flex-1 truncate">
          {label} <span className="text-faint">· {count}</span>
        </span>
        <BusyMark of={statuses} />
        <UnreadPill unread={unread} />
      </button>
      {isOpen && <div className="flex flex-col gap-px pl-4">{children}</div>}
    </>
  );
}
