/*
 * Draws a run of calls as one button with stacked icons and a count, which opens into a list of
 * rows. The section holds the open rows and the revert state above the list, so both outlast
 * closing and reopening it. The list mounts its rows in pieces over several frames and reserves
 * room for the rest. Pieces and rows are memoized and compare messages by identity, so a changed
 * message has to arrive as a new object, or its row keeps the old content.
 */
import { memo, type ReactNode, useCallback, useEffect, useState } from 'react';
import type { ChatMessage } from '../../../../common/chat';
import { ChevronIcon } from '../../../kit/chevron-icon';
import { cn } from '../../../lib/cn';
import { createStore } from '../../../lib/store';
import type { ToolsEntry } from '../../timeline/timeline';
import { ThinkingBlock } from '../thinking-block';
import { useCallConnection } from './call-connection';
import { CallDetails } from './call-details';
import { CallExtra, NO_REVERTS, type OnRevertMessage, type RevertProps, RevertRefusal } from './call-extra';
import { captionOf, chatMessageToToolCallEntry, hasInputs, type ToolCallEntry, usedTools } from './tool-call-entry';
import { ToolIcon } from './tool-icon';

/** A closed row, in pixels. */
export const STEP_HEIGHT = 44;
/**
 * Further kinds are summed up as `+n` behind the icons.
 */
const MAX_STACKED_ICONS = 10;
/** Rows are mounted one such piece per frame, and the browser skips the pieces that are out of view. */
const PIECE_ROWS = 25;

interface Props {
  steps: ToolsEntry[];
  /** Counts only when the section first appears. */
  defaultExpanded?: boolean;
  /** Absent where no revert is offered. */
  onRevertMessage?: OnRevertMessage;
}

/** "Used 12 tools", which opens into one row for each call and each thought between them. */
export function ToolCallsSection({ steps, defaultExpanded = false, onRevertMessage }: Props) {
  const [expanded, setExpanded] = useState(defaultExpanded);
  // State without a setter: the store is created once and keeps its identity, so handing it down
  // never renders a row again.
  const [reverts] = useState(() => createStore(NO_REVERTS));
  // Ids of the messages whose details are open. Handled as immutable, because `Piece` compares the
  // set by identity.
  const [openCalls, setOpenCalls] = useState<ReadonlySet<string>>(new Set());
  // The updater form needs no dependencies, so `toggleCall` stays the same function and the
  // memoized rows can rely on it.
  const toggleCall = useCallback(
    (id: string) =>
      setOpenCalls((before) => {
        const next = new Set(before);
        // `delete` returns true if the id was there, which closes the row; otherwise the id is
        // added. Changing `before` in place would give React the same set, and nothing would be
        // drawn.
        if (!next.delete(id)) next.add(id);
        return next;
      }),
    [],
  );
  // Stands after the hooks, since React needs the same hooks in every render, with or without
  // steps.
  if (steps.length === 0) return null;
  // Thoughts are dropped here, so they add neither to the count nor to the icons.
  const calls = steps.flatMap(({ type, message }) => (type === 'tool' ? chatMessageToToolCallEntry(message) : []));
  return (
    <div>
      <button
        type="button"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
        className="flex h-7 max-w-full items-center gap-2 rounded-md whitespace-nowrap text-secondary select-none transition-colors duration-(--time-hover) hover:text-ink"
      >
        <StackedIcons calls={calls} />
        <span className="tabular-nums">{usedTools(calls.length)}</span>
        <ChevronIcon expanded={expanded} className="text-muted" />
      </button>
      {expanded && (
        <StepList
          steps={steps}
          openCalls={openCalls}
          onToggle={toggleCall}
          reverts={reverts}
          onRevertMessage={onRevertMessage}
        />
      )}
    </div>
  );
}

function StackedIcons({ calls }: { calls: ToolCallEntry[] }) {
  // One entry per category. A Map keeps a key's first position but its last value: search, edit,
  // search gives two icons, search first, drawn from the second search call.
  const kinds = [...new Map(calls.map((call) => [call.tool_category, call])).values()];
  // Eleven kinds make this 1; with ten or fewer it is zero or negative and no badge appears.
  const more = kinds.length - MAX_STACKED_ICONS;
  return (
    <span className="flex min-w-0 items-center">
      {kinds.slice(0, MAX_STACKED_ICONS).map((call, index) => (
        <ToolIcon
          key={call.tool_category}
          call={call}
          className={cn(index > 0 && '-ml-2', kinds.length > 1 && (index % 2 ? '-rotate-8' : 'rotate-8'))}
        />
      ))}
      {more > 0 && <span className="ml-1 rounded-full bg-control px-1.5 text-2xs font-medium text-muted">+{more}</span>}
    </span>
  );
}

/**
 * What all rows share. `message` and `isOpen` differ by row and are worked out in `Piece`.
 */
interface StepsProps extends Omit<CallRowProps, 'message' | 'isOpen'> {
  steps: ToolsEntry[];
  openCalls: ReadonlySet<string>;
}

/** Left alone by whatever goes on in other pieces. */
const Piece = memo(
  function Piece({ steps, openCalls, ...call }: StepsProps) {
    // The comparison below leaves out `onToggle` and `reverts`, which keep their identity as long
    // as the section lives. Another prop that can change has to be compared there too, or the
    // piece goes on with its old value. Steps are compared one by one, because slicing makes a new
    // array in each render.
    return steps.map(({ type, message }) =>
      type === 'tool' ? (
        <CallRow key={message.id} message={message} isOpen={openCalls.has(message.id)} {...call} />
      ) : (
        <ThoughtRow key={message.id} message={message} />
      ),
    );
  },
  (before, next) =>
    before.openCalls === next.openCalls &&
    before.onRevertMessage === next.onRevertMessage &&
    before.steps.length === next.steps.length &&
    before.steps.every(({ type, message }, at) => type === next.steps[at]!.type && message === next.steps[at]!.message),
);

/**
 * Mounts the first 25 rows at once and the others a piece per frame, so that opening a long run
 * doesn't block the page.
 */
function StepList({ steps, ...shared }: StepsProps) {
  // The number of rows that may be mounted, which can exceed the number of steps.
  const [mounted, setMounted] = useState(PIECE_ROWS);
  // One ahead of the list, so that a new call is there at once.
  const isBehind = mounted <= steps.length;
  // Each frame raises `mounted`, which runs the effect again until the list is covered. With 60
  // steps it goes 25, 50, 75 and stops. With exactly 25 it still goes on to 50, so that row 26
  // needn't wait for a frame.
  useEffect(() => {
    if (!isBehind) return;
    const frame = requestAnimationFrame(() => setMounted(mounted + PIECE_ROWS));
    // Drops the pending frame when the list closes or the effect runs again.
    return () => cancelAnimationFrame(frame);
  }, [isBehind, mounted]);

  const pieces: ReactNode[] = [];
  // Pieces are keyed by their first index. Appended steps change only the last piece or start a
  // new one, and the earlier ones keep their key and content.
  for (let from = 0; from < Math.min(mounted, steps.length); from += PIECE_ROWS) {
    // The last piece may be shorter, so its estimated height follows its own length: 10 rows
    // reserve 440px. With `auto` the browser uses the last real height instead once it knows one.
    const piece = steps.slice(from, from + PIECE_ROWS);
    pieces.push(
      <div
        key={from}
        className={cn('[overflow-clip-margin:4px]', steps.length > PIECE_ROWS && '[content-visibility:auto]')}
        style={{ containIntrinsicHeight: `auto ${piece.length * STEP_HEIGHT}px` }}
      >
        <Piece steps={piece} {...shared} />
      </div>,
    );
  }
  // The padding stands for the rows still to come, so the page keeps roughly its final height: 60
  // steps with 25 mounted leave 35 × 44 = 1540px.
  return (
    <div
      // The last row loses its line by CSS, so that a new call doesn't render the one before it.
      className="mt-2.5 -mb-2 [&>:last-child>:last-child]:before:hidden"
      style={{ paddingBottom: Math.max(0, steps.length - mounted) * STEP_HEIGHT }}
    >
      {pieces}
    </div>
  );
}

/**
 * The mark is 28px wide, so a 1px line at 13.5px runs through its middle. It starts below the mark
 * and ends with the step, joining it to the next one.
 */
function Step({ mark, children }: { mark: ReactNode; children: ReactNode }) {
  return (
    <div className="relative flex gap-3 pb-2 before:absolute before:top-7 before:bottom-0 before:left-[13.5px] before:w-px before:bg-line">
      {mark}
      <div className="min-w-0 flex-1">{children}</div>
    </div>
  );
}

const ThoughtRow = memo(function ThoughtRow({ message }: { message: ChatMessage }) {
  // The box is as large as a tool's tile, which keeps thoughts and calls in line.
  const dot = (
    <span className="flex size-7 shrink-0 items-center justify-center">
      <span className="size-1.5 rounded-full bg-line-strong" />
    </span>
  );
  return (
    <Step mark={dot}>
      <ThinkingBlock text={message.thinking ?? ''} streaming={message.status === 'streaming'} />
    </Step>
  );
});

/**
 * A component of its own, because the hook is needed for custom servers only and `CallRow`
 * couldn't call it conditionally. Until a connection is found, the ordinary caption stands in.
 */
function CustomServerName({ call }: { call: ToolCallEntry }) {
  return useCallConnection(call)?.name ?? captionOf(call);
}

/**
 * A row gets a boolean instead of the whole set, so opening one call leaves the memoized others
 * alone.
 */
interface CallRowProps extends RevertProps {
  isOpen: boolean;
  onToggle: (id: string) => void;
}

/**
 * `revert` holds the message along with the revert props and is passed on whole to the revert
 * button and the refusal below it.
 */
const CallRow = memo(function CallRow({ isOpen, onToggle, ...revert }: CallRowProps) {
  const { message } = revert;
  const call = chatMessageToToolCallEntry(message);
  // Without inputs or output the title is plain text instead of a button. The details test this as
  // well, since an id can still be in the open set.
  const hasDetails = hasInputs(call) || Boolean(call.output);
  const title = <span className="truncate">{call.message}</span>;
  return (
    <Step mark={<ToolIcon call={call} />}>
      <div className="flex h-5 items-center gap-2 text-ink">
        {hasDetails ? (
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={() => onToggle(message.id)}
            className="flex h-7 min-w-0 items-center gap-1 rounded-sm"
          >
            {title}
            <ChevronIcon expanded={isOpen} size={14} className="text-muted" />
          </button>
        ) : (
          title
        )}
        <CallExtra {...revert} />
      </div>
      <div className="flex gap-1.5 text-xs whitespace-nowrap text-muted">
        <span className="truncate">
          {call.tool_category === 'custom' ? <CustomServerName call={call} /> : captionOf(call)}
        </span>
        {call.subject && <code className="min-w-0 flex-1 truncate font-mono text-faint">{call.subject}</code>}
      </div>
      <RevertRefusal {...revert} />
      {isOpen && hasDetails && <CallDetails inputs={call.inputs} output={call.output} />}
    </Step>
  );
});
