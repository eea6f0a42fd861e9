/*
 * Lays out a swarm's tasks as a board with one column per group of statuses. SwarmTasks works out
 * what a card can't know alone, such as its owner's label, whether it is blocked and whether it is
 * open. A click on a card reports back through `onOpen`, which sets the one open id and so renders
 * the board again.
 */
import { ListChecks } from 'lucide-react';
import { memo, useState } from 'react';
import { withoutMarkdownSigns } from '../../../../common/notification-preview';
import type { SwarmAgent, SwarmTask, SwarmTaskStatus } from '../../../../common/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Badge } from '../../../kit/badge';
import { EmptyHint } from '../../../kit/empty-hint';
import { Label } from '../../../kit/label';
import { cn } from '../../../lib/cn';
import { labelFor } from '../model/swarm-formats';
import { CARD } from '../model/swarm-marks';

/**
 * A task appears in the column that lists its status. A status listed twice would show its tasks
 * twice, and one left out would hide them.
 */
const TASK_COLUMNS: { label: string; statuses: SwarmTaskStatus[] }[] = [
  { label: 'Pending', statuses: ['pending'] },
  { label: 'In progress', statuses: ['claimed'] },
  { label: 'Done', statuses: ['done'] },
  { label: 'Failed / cancelled', statuses: ['failed', 'cancelled'] },
];

export function SwarmTasks({ tasks, agents }: { tasks: SwarmTask[]; agents: SwarmAgent[] }) {
  // Holds an id, not a task, so the card stays open when new task objects arrive. One id also
  // means that opening a card closes the one before.
  const [openId, setOpenId] = useState<string | null>(null);
  if (tasks.length === 0) return <EmptyHint icon={ListChecks} title="No tasks" />;
  // Taken from all tasks, since a blocker usually sits in another column. Only a done blocker
  // releases a task: with `blockedBy` a and b, a done and b failed, the task still reads as
  // blocked, as it does if b isn't in the list.
  const done = new Set(tasks.filter(({ status }) => status === 'done').map(({ id }) => id));
  return (
    <div className="grid grid-cols-1 items-start gap-x-3 gap-y-5 @4xl:grid-cols-4">
      {TASK_COLUMNS.map(({ label, statuses }) => {
        const column = tasks.filter(({ status }) => statuses.includes(status));
        return (
          <section key={label} aria-label={label} className="flex flex-col gap-2">
            <h2 className="px-3">
              <Label>
                {label} <span className="ml-1 text-faint tabular-nums">{column.length}</span>
              </Label>
            </h2>
            {column.map((task) => (
              <TaskCard
                key={task.id}
                task={task}
                owner={labelFor(agents, task.ownerAgentId) || task.roleHint}
                isBlocked={task.status === 'pending' && task.blockedBy.some((id) => !done.has(id))}
                isOpen={task.id === openId}
                onOpen={setOpenId}
              />
            ))}
          </section>
        );
      })}
    </div>
  );
}

/**
 * `onOpen` gets the id to open, or null to close. It is the state setter itself, whose identity
 * never changes, so it doesn't defeat the memo below.
 */
interface CardProps {
  task: SwarmTask;
  owner?: string;
  isBlocked: boolean;
  isOpen: boolean;
  onOpen: (taskId: string | null) => void;
}

/**
 * Props are compared shallowly, so a toggle renders just the cards whose `isOpen` flips, two at
 * most, as long as the task objects stay the same.
 */
const TaskCard = memo(function TaskCard({ task, owner, isBlocked, isOpen, onOpen }: CardProps) {
  // A card that was never laid out counts as 90px high; `auto` then keeps its last real height,
  // which steadies the scrollbar.
  return (
    // A swarm has a few hundred tasks at most; those outside the view aren't laid out.
    <div className={cn(CARD, 'overflow-hidden [contain-intrinsic-size:auto_90px] [content-visibility:auto]')}>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => onOpen(isOpen ? null : task.id)}
        className="block w-full p-3 text-left transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50"
      >
        <span className="mb-1.5 flex items-center gap-1.5 text-xs text-muted">
          <Badge className="max-w-24">
            <span className="truncate">{task.kind}</span>
          </Badge>
          <span>P{task.priority}</span>
          {isBlocked && <span className="text-warning-text">blocked</span>}
          <span className="ml-auto truncate">{owner}</span>
        </span>
        <span className={cn('break-words text-ink', !isOpen && 'line-clamp-2')}>{task.title}</span>
      </button>
      {isOpen && (
        <div className="flex flex-col gap-2 border-t border-line p-3">
          <p className="text-sm break-words whitespace-pre-wrap text-secondary">{withoutMarkdownSigns(task.spec)}</p>
          {task.resultMd && <Markdown byAgent content={task.resultMd} className="rounded-md bg-sunken p-2.5 text-sm" />}
        </div>
      )}
    </div>
  );
});
