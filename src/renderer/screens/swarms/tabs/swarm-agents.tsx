/*
 * Shows the agents of a swarm as a grid of cards, and a drawer for the one that was clicked. The
 * grid holds only the id of the open agent and looks the agent up again on each render, so the
 * drawer follows fresh data. Cards are memoized and get their task already resolved from the
 * agent's current task id.
 */
import { Bot } from 'lucide-react';
import { memo, useState } from 'react';
import type { SwarmAgent, SwarmTask } from '../../../../common/swarms';
import { Badge } from '../../../kit/badge';
import { EmptyHint } from '../../../kit/empty-hint';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import { RelativeTime } from '../model/relative-time';
import { agentActivity, formatUsd } from '../model/swarm-formats';
import { CARD, Dot, EstimatedHint, MachineTag, RoleName } from '../model/swarm-marks';
import { roleMeta } from '../model/swarm-meta';
import { AgentDrawer } from './agent-drawer';

export function SwarmAgents({ swarmId, agents, tasks }: { swarmId: string; agents: SwarmAgent[]; tasks: SwarmTask[] }) {
  const [openId, setOpenId] = useState<string | null>(null);
  // Undefined when nothing is open, and also when the open agent is no longer in the list, in
  // which case the drawer goes away by itself.
  const open = agents.find(({ id }) => id === openId);
  // Stands after useState, since hooks must run in the same order on each render, with or without
  // agents.
  if (agents.length === 0) return <EmptyHint icon={Bot} title="No agents" />;
  // The state setter is passed to the cards as it is. Its identity is stable, so a click that
  // opens the drawer doesn't make the other cards render again.
  return (
    <div className="grid grid-cols-1 gap-3 @lg:grid-cols-2 @4xl:grid-cols-3">
      {agents.map((agent) => (
        <AgentCard
          key={agent.id}
          agent={agent}
          task={tasks.find(({ id }) => id === agent.currentTaskId)}
          onOpen={setOpenId}
        />
      ))}
      {open && <AgentDrawer swarmId={swarmId} agent={open} onClose={() => setOpenId(null)} />}
    </div>
  );
}

interface CardProps {
  agent: SwarmAgent;
  /**
   * Missing when the agent has no current task or when its id matches none of the tasks given.
   */
  task?: SwarmTask;
  onOpen: (agentId: string) => void;
}

/**
 * The memo compares agent and task by identity, so a card is skipped on refresh only while both
 * are still the same objects.
 */
const AgentCard = memo(function AgentCard({ agent, task, onOpen }: CardProps) {
  const { status } = agent;
  const isRunning = status === 'running';
  const role = roleMeta(agent.role);
  // The class order matters: the border for a running or retired agent comes after the general
  // ones so that it can take their place. The activity text has a fixed height and is clamped to
  // two lines, which keeps the rows below it level between cards. In a container narrower than the
  // 3xl step the badge row is hidden, and the figures row takes over the auto margin that pushes
  // it to the bottom. The time is the start of the run for a running agent and the last cycle for
  // others.
  return (
    <button
      type="button"
      onClick={() => onOpen(agent.id)}
      className={cn(
        CARD,
        'flex flex-col gap-2 p-3 text-left text-sm transition-colors duration-(--time-hover) hover:border-line-strong',
        // Each holds two small pictures, which take long to lay out for dozens of cards.
        '[contain-intrinsic-size:auto_140px] [content-visibility:auto]',
        isRunning && 'border-accent-line hover:border-accent',
        status === 'retired' && 'dimmed border-line/60 bg-transparent',
      )}
    >
      <span className="flex w-full items-center gap-2.5">
        <Badge tone={role.tone} className={cn('size-8 justify-center rounded-md px-0', role.text)}>
          <Bot size={16} />
        </Badge>
        <span className="min-w-0 flex-1">
          <span className="block truncate text-base font-semibold text-ink">@{agent.label}</span>
          <RoleName of={agent.role} />
        </span>
        <Badge tone={isRunning ? 'accent' : status === 'error' ? 'danger' : 'neutral'}>
          {isRunning && <Dot live />}
          {isRunning ? 'working' : status}
        </Badge>
      </span>
      <span className="line-clamp-2 h-9 w-full break-words text-secondary">{agentActivity(agent, task?.title)}</span>
      {agent.lastError && <span className="line-clamp-2 w-full break-words text-danger-text">{agent.lastError}</span>}
      <span className="mt-auto flex w-full gap-1.5 @max-3xl:hidden">
        <AgentBadge backend={agent.backend} modelId={agent.modelId} />
        <MachineTag machineId={agent.machineId} machineName={agent.machineName} />
      </span>
      <span className="flex w-full gap-3 text-xs text-muted tabular-nums @max-3xl:mt-auto">
        <span>{counted(agent.cycles, 'cycle')}</span>
        <span>
          {formatUsd(agent.spentUsd)}
          <EstimatedHint backends={[agent.backend]} />
        </span>
        <span className="ml-auto text-faint">
          {isRunning && 'since '}
          <RelativeTime time={isRunning ? agent.runStartedAt : agent.lastCycleAt} />
        </span>
      </span>
    </button>
  );
});
