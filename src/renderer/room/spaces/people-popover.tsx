import { Plus, Settings } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { plainLetters } from '../../../common/names';
import { Input } from '../../kit/input';
import { Label } from '../../kit/label';
import { LongList } from '../../kit/long-list';
import { MenuItem, menuRowClass } from '../../kit/menu-item';
import { Popover, useClosePopover } from '../../kit/popover';
import { UserAvatar } from '../../kit/user-avatar';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { backendShortLabel } from '../../widgets/machines/agent-backends';
import { useRoomContext, useRoomValue } from '../context/room-context';
import { roomRoleLabel } from '../context/room-roles';
import { isOpenToTeam } from '../context/room-view';
import { type ShownAgentStatus, shownAgentStatus, WISHES } from '../live/agent-status';
import { statusTone } from '../live/status-tone';
import { AgentAvatar } from './agent-marks';
import { type SpacePerson, useSpace } from './space-context';
import { useOpenDm } from './team-nav';

const STATUS_TEXTS: Partial<Record<ShownAgentStatus, string>> = {
  ...WISHES,
  running: 'Working',
  offline: 'Offline',
  error: 'Error',
  stopped: 'Stopped',
};

/** What an agent is doing. */
const statusText = (status: ShownAgentStatus): string => STATUS_TEXTS[status] ?? 'Idle';

const countPeople = (count: number) => counted(count, 'person', 'people');

interface Props {
  onOpenAgent: (agentId: string) => void;
  /** How many faces the button shows. */
  maxStack?: number;
}

/** The faces of the room's people; behind them everyone who is here, and the agents. */
export function SpacePeople({ onOpenAgent, maxStack = 3 }: Props) {
  const { people } = useSpace();
  const [query, setQuery] = useState('');
  const isOpen = useRoomValue(isOpenToTeam);
  if (people.length === 0) return null;
  const online = people.filter((person) => person.online);
  const stack = (online.length > 0 ? online : people).slice(0, maxStack);
  const title = `${countPeople(people.length)} in this space${isOpen ? ', open to everyone in the workspace' : ''}`;
  return (
    <Popover
      role="dialog"
      label="People in this space"
      align="end"
      className="w-80 overflow-hidden"
      trigger={
        <button
          type="button"
          title={title}
          aria-label={title}
          className="flex h-8 shrink-0 items-center rounded-full px-1 transition-colors duration-(--time-hover) hover:bg-control"
        >
          <span className="pointer-events-none flex -space-x-1.5">
            {stack.map(({ key, name, avatarUrl }) => (
              <UserAvatar
                key={key}
                name={name}
                seed={key}
                avatarUrl={avatarUrl}
                size={26}
                className="ring-2 ring-page"
              />
            ))}
          </span>
          {people.length > stack.length && (
            <span className="px-1 text-xs text-muted tabular-nums">+{people.length - stack.length}</span>
          )}
        </button>
      }
    >
      <div className="p-1">
        <Input
          aria-label="Search"
          placeholder="Search"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
      </div>
      <PeopleList query={query} onOpenAgent={onOpenAgent} />
    </Popover>
  );
}

function secondLine({ driving, email, online }: SpacePerson): string {
  if (driving > 0) return `Driving ${counted(driving, 'agent')}`;
  return email || (online ? 'Online' : 'Offline');
}

function PeopleList({ query, onOpenAgent }: Props & { query: string }) {
  const { people, agents } = useSpace();
  const room = useRoomContext();
  const isOpen = useRoomValue(isOpenToTeam);
  const { canDm, openDm } = useOpenDm();
  const wanted = plainLetters(query.trim());
  const matches = (text = '') => plainLetters(text).includes(wanted);
  const live = agents.filter(({ status }) => status !== 'stopped');
  const foundPeople = people.filter(({ name, email }) => matches(name) || matches(email));
  const foundAgents = live.filter(({ label }) => matches(label));
  return (
    <>
      {room.canManage && (
        <MenuItem icon={Plus} onSelect={() => room.setInviteOpen(true)}>
          Invite a teammate to this space
        </MenuItem>
      )}
      <p className="-mx-1 mt-1 flex items-center gap-1.5 border-t border-line px-3 pt-2 pb-1 text-xs text-muted">
        <span aria-hidden className="size-1.5 rounded-full bg-online" />
        {people.filter(({ online }) => online).length} online · {countPeople(people.length)} ·{' '}
        {counted(live.length, 'agent')}
      </p>
      {isOpen && <p className="px-2 pb-1 text-xs text-muted">Everyone in the workspace can open this session.</p>}
      <LongList
        count={foundPeople.length}
        rowHeight={() => 44}
        rowKey={(index) => foundPeople[index]!.key}
        className="max-h-90 min-h-0"
        footer={
          <>
            {foundAgents.length > 0 && <Label className="px-2 pt-2 pb-1">Agents</Label>}
            {foundAgents.map((agent) => {
              const status = shownAgentStatus(agent, room);
              const face = (
                <span className="relative flex">
                  <AgentAvatar agent={agent} size={33} />
                  {(status === 'running' || WISHES[status]) && (
                    <span
                      className={cn(
                        'absolute right-0 bottom-0 size-2 rounded-full ring-2 ring-raised',
                        statusTone(status),
                      )}
                    />
                  )}
                </span>
              );
              const line = `${backendShortLabel(agent.backend)} · ${statusText(status)}`;
              return (
                <Row key={agent.id} face={face} name={agent.label} line={line} onSelect={() => onOpenAgent(agent.id)} />
              );
            })}
            {foundPeople.length + foundAgents.length === 0 && (
              <p className="px-2 py-3 text-sm wrap-anywhere text-muted">No one matches “{query}”</p>
            )}
          </>
        }
      >
        {(index) => {
          const person = foundPeople[index]!;
          return (
            <Row
              face={
                <UserAvatar
                  name={person.name}
                  seed={person.key}
                  avatarUrl={person.avatarUrl}
                  size={34}
                  online={person.online}
                  ringClassName="ring-raised"
                />
              }
              name={person.isMe ? `${person.name} (you)` : person.name}
              isFaint={!person.online}
              line={secondLine(person)}
              end={person.role && roomRoleLabel(person.role)}
              {...(canDm(person.userId) && { title: `Message ${person.name}`, onSelect: () => openDm(person.userId) })}
            />
          );
        }}
      </LongList>
      {room.canManage && (
        <div className="-mx-1 mt-1 border-t border-line px-1 pt-1">
          <MenuItem icon={Settings} onSelect={() => room.setRosterOpen(true)}>
            Manage members & roles
          </MenuItem>
        </div>
      )}
    </>
  );
}

interface RowProps {
  face: ReactNode;
  name: string;
  isFaint?: boolean;
  line: string;
  end?: string;
  title?: string;
  /** Without it the row can't be pressed. */
  onSelect?: () => void;
}

function Row({ face, name, isFaint, line, end, title, onSelect }: RowProps) {
  const close = useClosePopover();
  const select = () => {
    close();
    onSelect?.();
  };
  return (
    <button
      type="button"
      title={title}
      disabled={!onSelect}
      onClick={select}
      className={cn(menuRowClass, 'h-11! gap-2.5 disabled:opacity-100')}
    >
      {face}
      <span className="min-w-0 flex-1">
        <span className={cn('block truncate', isFaint ? 'text-muted' : 'text-ink')}>{name}</span>
        <span className="block truncate text-xs text-muted">{line}</span>
      </span>
      {end && <span className="text-xs text-faint">{end}</span>}
    </button>
  );
}
