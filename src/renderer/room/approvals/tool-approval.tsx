import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import { Badge } from '../../kit/badge';
import { Button } from '../../kit/button';
import { ChevronIcon } from '../../kit/chevron-icon';
import { Chip } from '../../kit/chip';
import { DecisionButtons } from '../../kit/decision-list';
import { Presence } from '../../kit/radix';
import { cn } from '../../lib/cn';
import { AgentDisclosure } from './agent-disclosure';
import { getStatusBadgeClass, getStatusCopy, StatusIcon, type ToolApprovalStatus } from './approval-status';

export interface ToolApprovalParameter {
  id: string;
  label: string;
  value: ReactNode;
}

interface Props {
  /** The tool's name as its agent gives it. */
  tool: string;
  title?: string;
  description?: string;
  /** What the call was about, for the one line that is left of it once it is decided. */
  subject?: string;
  agent?: string;
  /** A line under the details. */
  note?: string;
  /** The details of the call, a row each. */
  parameters?: readonly ToolApprovalParameter[];
  status?: ToolApprovalStatus;
  /** Whether the details show; left out, the card keeps that itself. */
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
  /** A yes lasts, so there is only one. */
  forGood?: boolean;
  onApprove?: () => void;
  onAlwaysAllow?: () => void;
  onDeny?: () => void;
  className?: string;
}

/** A tool call that waits for a person, and afterwards what became of it. */
export function ToolApproval({
  tool,
  title = 'Allow this tool to run?',
  description,
  subject,
  agent,
  note,
  parameters = [],
  status = 'pending',
  open: givenOpen,
  defaultOpen = false,
  onOpenChange,
  className,
  ...decisions
}: Props) {
  const id = useId();
  const [ownOpen, setOwnOpen] = useState(defaultOpen);
  const open = givenOpen ?? ownOpen;
  const changeOpen = (next: boolean) => {
    setOwnOpen(next);
    onOpenChange?.(next);
  };

  const isPending = status === 'pending';
  const wasPending = useRef(isPending);
  const close = useEffectEvent(() => changeOpen(false));
  useEffect(() => {
    if (wasPending.current && !isPending) close();
    wasPending.current = isPending;
  }, [isPending]);

  return (
    <section
      tabIndex={-1}
      aria-labelledby={`${id}title`}
      aria-busy={status === 'approving' || status === 'running'}
      className={cn(
        '@container flex flex-col rounded-lg border bg-surface px-3 transition-colors duration-(--time-turn)',
        isPending ? 'gap-2 border-warning-line py-3' : 'border-line py-1',
        className,
      )}
    >
      <div>
        {/* Once decided, all of it stands on one line, to take as little of the conversation as it can. */}
        <div className={isPending ? 'flex flex-col gap-2' : 'flex h-7 items-center gap-2.5'}>
          {/* In a narrow pane, whose head names the agent, only title and state stay, on two lines if they have to. */}
          <div className={isPending ? 'flex items-center gap-x-2.5 gap-y-1.5 @max-sm:flex-wrap' : 'contents'}>
            <div className={cn('flex min-w-0 items-center gap-2.5', isPending ? '@max-sm:grow' : 'max-w-1/2 shrink-0')}>
              <span
                className={cn(
                  'flex shrink-0 items-center justify-center rounded-md',
                  isPending ? 'size-7 bg-warning-soft text-warning' : 'text-muted',
                  status === 'error' && 'text-danger',
                )}
              >
                <StatusIcon status={status} />
              </span>
              <h3
                id={`${id}title`}
                className={cn('min-w-0 font-medium text-ink', isPending ? 'break-words' : 'truncate')}
              >
                {title}
              </h3>
            </div>
            {isPending && tool !== title && (
              <code title={tool} className="min-w-0 truncate font-mono text-sm text-muted @max-sm:hidden">
                {tool}
              </code>
            )}
            {!isPending && <code className="min-w-0 flex-1 truncate font-mono text-sm text-muted">{subject}</code>}
            {agent && (
              // Takes what the title leaves.
              <Chip
                className={isPending ? 'max-w-max min-w-10 flex-1 @max-sm:hidden' : 'max-w-32 @max-2xl:hidden'}
                title={agent}
              >
                <span className="truncate">{agent}</span>
              </Chip>
            )}
            <Badge
              // Beside it there may be no room for who has decided.
              title={isPending ? undefined : description}
              className={cn(getStatusBadgeClass(status), isPending ? 'ml-auto @max-sm:ml-0' : 'order-last shrink-0')}
            >
              {getStatusCopy(status)}
            </Badge>
          </div>
          <div className={isPending ? 'flex flex-wrap items-center gap-x-3' : 'contents'}>
            {description && (
              <p
                className={cn(
                  'text-sm text-muted',
                  isPending ? 'w-full pb-1 wrap-anywhere' : 'max-w-2/5 min-w-16 truncate @max-md:sr-only',
                )}
              >
                {description}
              </p>
            )}
            {parameters.length > 0 && (
              <button
                type="button"
                aria-expanded={open}
                aria-controls={`${id}details`}
                onClick={() => changeOpen(!open)}
                className="-mx-1.5 flex h-7 shrink-0 items-center gap-1.5 rounded-md px-1.5 text-sm text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink"
              >
                <span className={cn(!isPending && '@max-xl:sr-only')}>View details</span>
                <ChevronIcon expanded={open} size={14} className="ease-spring" />
              </button>
            )}
          </div>
        </div>
        {parameters.length > 0 && (
          <AgentDisclosure id={`${id}details`} open={open}>
            <dl className="flex flex-col gap-2 pt-1 pb-1">
              {parameters.map(({ id: key, label, value }) => (
                <div key={key} className="flex gap-x-3 text-sm @max-sm:flex-col">
                  <dt className="max-w-28 min-w-16 shrink-0 py-1.5 text-muted @max-sm:pb-0.5">{label}</dt>
                  <dd className="min-w-0 flex-1">{value}</dd>
                </div>
              ))}
            </dl>
          </AgentDisclosure>
        )}
      </div>
      {note && <p className="text-sm text-muted">{note}</p>}
      <Presence present={isPending && Boolean(decisions.onApprove || decisions.onDeny)}>
        <Decisions isPending={isPending} {...decisions} />
      </Presence>
    </section>
  );
}

interface DecisionsProps extends Pick<Props, 'forGood' | 'onApprove' | 'onAlwaysAllow' | 'onDeny'> {
  ref?: ComponentProps<'fieldset'>['ref'];
  isPending: boolean;
  /** Short enough for one line of a tile. */
  compact?: boolean;
}

export function Decisions({ ref, isPending, compact, forGood, onApprove, onAlwaysAllow, onDeny }: DecisionsProps) {
  return (
    <DecisionButtons
      ref={ref}
      disabled={!isPending}
      className={cn(
        'flex-wrap pt-1',
        isPending && 'animate-rise',
        // In a tile they stay until the next request is there.
        !isPending && !compact && 'animate-[leave_var(--time-close)_ease-in_both]',
      )}
    >
      {onApprove && (
        <Decision variant="primary" onDecide={onApprove}>
          {forGood ? 'Allow' : 'Allow once'}
        </Decision>
      )}
      {onAlwaysAllow && !forGood && (
        <Decision
          title="Remember this tool for the rest of this session"
          aria-label="Always allow this session"
          onDecide={onAlwaysAllow}
        >
          {compact ? 'Always allow' : 'Always allow this session'}
        </Decision>
      )}
      {onDeny && (
        <Decision variant="ghost" onDecide={onDeny}>
          Deny
        </Decision>
      )}
    </DecisionButtons>
  );
}

/** It goes once it is pressed. The mouse leaves the focus where the person writes; by key it stays with the card. */
const Decision = ({ onDecide, ...rest }: ComponentProps<typeof Button> & { onDecide: () => void }) => (
  <Button
    size="sm"
    className="px-3"
    onMouseDown={(event) => event.preventDefault()}
    onClick={(event) => {
      const { currentTarget } = event;
      if (currentTarget === document.activeElement) currentTarget.closest('section')?.focus({ preventScroll: true });
      onDecide();
    }}
    {...rest}
  />
);
