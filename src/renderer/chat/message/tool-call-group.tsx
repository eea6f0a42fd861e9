/*
 * Draws a run of tool calls and thoughts as rows, in the order they are given. A call shows an
 * icon for its category, a title and its state; when its message carries a patch, the row becomes
 * a button that unfolds it. Each row keeps its own open state, tied to the message id by its key,
 * so entries added later don't close it.
 */
import {
  ChevronDown,
  CircleCheck,
  FilePen,
  ListTodo,
  LoaderCircle,
  type LucideIcon,
  Search,
  SquareTerminal,
  TriangleAlert,
  Wrench,
} from 'lucide-react';
import { useState } from 'react';
import type { ChatMessage } from '../../../common/chat';
import { PatchView } from '../../content/code/patch-view';
import { cn } from '../../lib/cn';
import type { ToolsEntry } from '../timeline/timeline';
import { type ToolCategory, toolCallTitle, toolCategoryFor } from '../timeline/tool-message';
import { ThinkingBlock } from './thinking-block';

/**
 * The `Record` type makes the compiler ask for an icon whenever a category is added. Reading and
 * searching share one on purpose of the table: both map to `Search`.
 */
const ICONS: Record<ToolCategory, LucideIcon> = {
  todo: ListTodo,
  edit: FilePen,
  search: Search,
  read: Search,
  terminal: SquareTerminal,
  other: Wrench,
};

function CallState({ status }: Pick<ChatMessage, 'status'>) {
  if (status === 'streaming')
    return <LoaderCircle size={14} aria-label="running" className="animate-spin text-accent" />;
  // Only streaming and error are singled out, so a message without a status gets the check mark
  // too.
  if (status !== 'error') return <CircleCheck size={14} aria-label="done" className="text-success" />;
  return (
    <span className="inline-flex items-center gap-1 text-sm text-danger-text">
      <TriangleAlert size={12} aria-hidden />
      error
    </span>
  );
}

/** A call in one line; that of an edit opens to show what changed. */
function ToolCall({ message }: { message: ChatMessage }) {
  const { diffPatch } = message;
  // The state is declared ahead of the early return below, since hooks must run in the same order
  // at each render, even when a patch arrives later.
  const [open, setOpen] = useState(false);
  const Icon = ICONS[toolCategoryFor(message)];
  const row = (
    <>
      <Icon size={14} strokeWidth={1.75} aria-hidden className="shrink-0 text-muted" />
      <span className="min-w-0 truncate">{toolCallTitle(message)}</span>
      {diffPatch && (
        <ChevronDown
          size={14}
          strokeWidth={1.75}
          aria-hidden
          className={cn('shrink-0 text-muted transition-transform duration-(--time-turn)', open && 'rotate-180')}
        />
      )}
      <span className="ml-auto flex">
        <CallState status={message.status} />
      </span>
    </>
  );
  // An empty patch counts as none: the row is then a plain line without button or chevron.
  if (!diffPatch) return <div className="flex h-7 items-center gap-2 text-secondary">{row}</div>;
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex h-7 w-full items-center gap-2 rounded-sm text-left text-secondary transition-colors duration-(--time-hover) hover:text-ink"
      >
        {row}
      </button>
      {open && (
        <div className="mt-1 mb-2 max-h-80 overflow-auto rounded-md border border-line">
          <PatchView patch={diffPatch} />
        </div>
      )}
    </div>
  );
}

/** A run of tool calls, with what the agent thought between them. */
export function ToolCallGroup({ entries }: { entries: ToolsEntry[] }) {
  // The prefix keeps keys apart when a thought and a call come from the same message: id "m1"
  // gives "thought-m1" and "m1".
  return entries.map(({ type, message }) =>
    type === 'tool' ? (
      <ToolCall key={message.id} message={message} />
    ) : (
      <ThinkingBlock key={`thought-${message.id}`} text={message.thinking ?? ''} />
    ),
  );
}
