/*
 * Draws one agent message as a to-do card: a header with the agent's label, a summary and a save
 * state, then the items or a line of text when there are none. The items are resolved from the
 * message at each render and no state is kept here, so the message and the two optional props
 * decide the whole picture. An item's status picks its icon, the strike-through of its text and
 * the words below it.
 */
import { Check, X } from 'lucide-react';
import type { ChatMessage } from '../../../common/chat';
import type { TodoItem } from '../../../common/worker';
import { Chip } from '../../kit/chip';
import { cn } from '../../lib/cn';
import { missingTodosText, resolveMessageTodos, statusLabel, todoSummary } from '../timeline/todos';

/**
 * The icons are hidden from screen readers, as the row spells the status out in text. `resting`
 * matters for an item in progress alone: it stills the dot. The card sets it when `agentBusy` is
 * exactly false, so a caller that leaves the prop out keeps the pulse.
 */
function StatusIcon({ status, resting }: { status: TodoItem['status']; resting?: boolean }) {
  const circle = 'flex size-4 shrink-0 items-center justify-center rounded-full';
  switch (status) {
    case 'completed':
      return (
        <span aria-hidden className={cn(circle, 'bg-success text-surface')}>
          <Check size={11} strokeWidth={3} />
        </span>
      );
    case 'in_progress':
      return (
        <span aria-hidden className={cn(circle, 'border-[1.5px] border-accent')}>
          <span className={cn('size-1.5 rounded-full bg-accent', !resting && 'animate-live')} />
        </span>
      );
    case 'cancelled':
      return (
        <span aria-hidden className={cn(circle, 'border-[1.5px] border-danger text-danger')}>
          <X size={10} strokeWidth={2.5} />
        </span>
      );
    // A status without a case above still gets an empty ring, which keeps the texts of all rows
    // aligned.
    default:
      return <span aria-hidden className={cn(circle, 'border-[1.5px] border-line-strong')} />;
  }
}

/**
 * Each message status maps to the word in the header and the class that colours it. `as const`
 * makes the pairs tuples, so that both parts can be destructured with exact types.
 */
const SAVE_STATE = {
  streaming: ['updating', 'text-accent-text'],
  error: ['error', 'text-danger-text'],
  done: ['saved', 'text-success-text'],
} as const;

interface Props {
  message: ChatMessage;
  /**
   * Without a label, or with an empty one, the header leaves the chip out.
   */
  agentLabel?: string;
  /** False once the agent has stopped: an item that it left in progress no longer pulses. */
  agentBusy?: boolean;
}

/** An agent's to-do list as it last wrote it. */
export function TodoCard({ message, agentLabel, agentBusy }: Props) {
  const todos = resolveMessageTodos(message);
  // A message without a status counts as done and so reads "saved".
  const [word, tone] = SAVE_STATE[message.status ?? 'done'];
  return (
    <section aria-label="Todos" className="rounded-lg border border-line bg-surface px-3 py-2.5">
      <header className="flex min-w-0 items-center gap-2">
        <span className="font-medium text-ink">Todos</span>
        {agentLabel && (
          <Chip className="h-5 max-w-40 shrink-0 px-1.5 text-2xs">
            <span className="truncate">{agentLabel}</span>
          </Chip>
        )}
        <span className="min-w-0 flex-1 truncate text-sm text-muted tabular-nums">{todoSummary(message)}</span>
        <span className={cn('shrink-0 text-sm', tone)}>{word}</span>
      </header>
      {todos.length === 0 ? (
        <p className="mt-1.5 text-sm break-words text-muted">{missingTodosText(message)}</p>
      ) : (
        <ul className="mt-1.5 flex flex-col gap-1.5">
          {todos.map(({ id, content, status }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: agents give two items the same id
            <li key={`${index} ${id}`} className="flex gap-2.5 pt-0.5">
              <StatusIcon status={status} resting={agentBusy === false} />
              <span className="min-w-0 flex-1 leading-[18px]">
                <span
                  dir="auto"
                  className={cn(
                    'block break-words text-ink',
                    (status === 'completed' || status === 'cancelled') && 'text-muted line-through',
                  )}
                >
                  {content}
                </span>
                <span className="text-xs text-muted">{statusLabel(status)}</span>
              </span>
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
