import { Archive, ArrowUpRight, Check, LoaderCircle, type LucideIcon, Pencil, Pin, PinOff, X } from 'lucide-react';
import { memo, type ReactNode } from 'react';
import type { MemoryItem, MemoryWording } from '../../../common/memory';
import { withoutMarkdownSigns } from '../../../common/notification-preview';
import { Button } from '../../kit/button';
import { DecisionButtons, DecisionList } from '../../kit/decision-list';
import { cn } from '../../lib/cn';
import { counted } from '../../lib/counted';
import { useDrawnLater } from '../../lib/drawn-later';
import { timeAgo } from '../../lib/time-ago';
import { KindBadge, PinnedBadge, ScopeBadge, StatusPill } from './memory-badges';
import { creatorLabel, SOURCE_LABEL, textBelow } from './memory-labels';
import { wordingIdsOf } from './use-memory-actions';

const MAX_WHOLE_TITLE = 45;

type OnMemory = (memory: MemoryItem) => void;

/** An action shows only where it is given. */
export interface CardActions {
  onOpen?: OnMemory;
  onAccept?: OnMemory;
  onReject?: OnMemory;
  onEdit?: OnMemory;
  onPin?: (memory: MemoryItem, pinned: boolean) => void;
  onPromote?: OnMemory;
  onArchive?: OnMemory;
}

interface Props extends CardActions {
  memory: MemoryItem;
  /** An action on it is under way. */
  busy?: boolean;
  /** For a list of one scope. */
  compact?: boolean;
}

export const MemoryCard = memo(function MemoryCard({ memory, busy, compact, onOpen, ...actions }: Props) {
  const { title, status, usedInRuns } = memory;
  const isProposal = status === 'proposed';
  const source = SOURCE_LABEL[memory.source];
  // The buttons are most of a card's elements. They follow in a later render, which a card that scrolls by never gets.
  const isSettled = useDrawnLater();
  return (
    <article
      aria-label={title}
      className={cn(
        'group/card flex min-w-0 flex-col rounded-lg border bg-surface transition-colors duration-(--time-hover)',
        compact ? 'gap-1.5 px-3 pt-2.5 pb-1.5' : 'gap-2 px-4 pt-3.5 pb-2',
        isProposal ? 'border-warning-line' : 'border-line hover:border-line-strong',
      )}
    >
      <div className="flex flex-wrap items-center gap-1.5">
        <KindBadge kind={memory.kind} />
        {!compact && <ScopeBadge memory={memory} />}
        {status !== 'active' && <StatusPill status={status} />}
        {memory.pinned && <PinnedBadge />}
        {source && <span className="text-xs text-muted">{source}</span>}
        {status === 'active' && memory.ingestStatus !== 'done' && (
          <span
            title="Supermemory is still processing this document"
            className="inline-flex items-center gap-1 text-xs text-muted"
          >
            <LoaderCircle size={12} className="animate-work" />
            indexing
          </span>
        )}
      </div>
      <MemoryText memory={memory} lines={compact ? 2 : 3} onOpen={onOpen} />
      <div className="mt-auto flex h-7 items-center justify-between gap-x-2">
        <p className="min-w-0 truncate text-xs text-muted">
          {creatorLabel(memory)} · {timeAgo(memory.updatedAt)}
          {usedInRuns > 0 && ` · Used in ${counted(usedInRuns, 'run')}`}
        </p>
        {isSettled && (
          <fieldset
            disabled={busy}
            className={cn(
              '-mr-1.5 flex shrink-0 gap-0.5',
              !isProposal && 'group-focus-within/card:opacity-100 group-hover/card:opacity-100 lg:opacity-0',
            )}
          >
            <Actions memory={memory} {...actions} />
          </fieldset>
        )}
      </div>
    </article>
  );
});

/** Another wording of a proposal, and all of it, since people decide on both. */
const WordingText = ({ wording: { title, content } }: { wording: MemoryWording }) => (
  <span className="mt-1.5 block border-l-2 border-line pl-2 text-ui break-words text-muted">
    <span className="font-medium text-ink">{title}</span> {withoutMarkdownSigns(textBelow(title, content))}
  </span>
);

interface TextProps {
  memory: MemoryItem;
  lines: 2 | 3;
  onOpen?: OnMemory;
  /** Stands above the title. */
  children?: ReactNode;
}

/** Title and preview, as one area to click, with the other wordings and why it waits for a person. */
export const MemoryText = ({ memory, lines, onOpen, children }: TextProps) => (
  <button
    type="button"
    disabled={!onOpen}
    onClick={() => onOpen?.(memory)}
    className="block w-full min-w-0 rounded-xs text-left"
  >
    {children}
    <span dir="auto" className="block truncate font-medium text-ink">
      {memory.title}
    </span>
    <span
      dir="auto"
      className={cn('mt-0.5 text-ui break-words text-muted', lines === 2 ? 'line-clamp-2' : 'line-clamp-3')}
    >
      {withoutMarkdownSigns(
        // A long title is cut there.
        memory.title.length > MAX_WHOLE_TITLE ? memory.preview : textBelow(memory.title, memory.preview),
      )}
    </span>
    {memory.wordings?.map((wording) => (
      <WordingText key={wording.id} wording={wording} />
    ))}
    {memory.whyProposed && <span className="mt-1 block text-xs text-muted">{memory.whyProposed}</span>}
  </button>
);

interface ProposalsProps {
  /** All that stand there, since each moves the others. */
  memories: MemoryItem[];
  /** The ids that `useMemoryActions` gives. */
  decided: readonly string[];
  children: ReactNode;
}

/** A list with proposals, whose buttons take no press for a moment when one has moved or got another wording. */
export const Proposals = ({ memories, decided, children }: ProposalsProps) => (
  <DecisionList waiting={memories.flatMap(wordingIdsOf)} decided={decided}>
    {children}
  </DecisionList>
);

function Actions({ memory, onAccept, onReject, onEdit, onPin, onPromote, onArchive }: Props) {
  const edit = onEdit && <IconAction icon={Pencil} label="Edit" onClick={() => onEdit(memory)} />;
  if (memory.status === 'proposed') {
    return (
      <DecisionButtons className="gap-0.5">
        {onAccept && (
          <IconAction icon={Check} label="Accept" word="Accept" tone="success" onClick={() => onAccept(memory)} />
        )}
        {onReject && <IconAction icon={X} label="Reject" word="Reject" onClick={() => onReject(memory)} />}
        {edit}
      </DecisionButtons>
    );
  }
  return (
    <>
      {edit}
      {onPin && (
        <IconAction
          icon={memory.pinned ? PinOff : Pin}
          label={memory.pinned ? 'Unpin' : 'Pin — always include in runs'}
          onClick={() => onPin(memory, !memory.pinned)}
        />
      )}
      {onPromote && (
        <IconAction
          icon={ArrowUpRight}
          label="Promote to a broader scope"
          word="Promote"
          onClick={() => onPromote(memory)}
        />
      )}
      {onArchive && (
        <IconAction icon={Archive} label="Archive — exclude from search" onClick={() => onArchive(memory)} />
      )}
    </>
  );
}

interface ActionProps {
  icon: LucideIcon;
  label: string;
  /** Stands beside the icon. */
  word?: string;
  tone?: 'success';
  onClick: () => void;
}

/** With the browser's own tooltip: a scrolling grid draws dozens of these in a frame. */
const IconAction = ({ icon, label, word, tone, onClick }: ActionProps) => (
  <Button
    size="sm"
    variant={tone ?? 'ghost'}
    icon={icon}
    title={label}
    aria-label={label}
    onClick={onClick}
    className={cn(!tone && 'font-normal text-muted', !word && 'w-7 px-0')}
  >
    {word}
  </Button>
);
