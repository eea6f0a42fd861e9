/*
 * Draws the strip of tabs that chooses between inviting by link and by e-mail. It holds no state:
 * value says which tab is marked, a click reports the tab's id through onChange, and the mark
 * moves once the parent passes the new value back.
 */
import { moveFocus } from '../../kit/arrow-keys';
import { cn } from '../../lib/cn';

export type InviteMethod = 'link' | 'email';

const METHODS: { id: InviteMethod; label: string }[] = [
  { id: 'link', label: 'Share link' },
  { id: 'email', label: 'Send email' },
];

interface Props {
  value: InviteMethod;
  onChange: (method: InviteMethod) => void;
  /** Null while it isn't known; e-mail can be chosen until then. */
  mailEnabled: boolean | null;
}

export function InviteMethodToggle({ value, onChange, mailEnabled }: Props) {
  return (
    <div
      role="tablist"
      aria-label="How to invite"
      onKeyDown={(event) => moveFocus(event, '[role=tab]', 'x')}
      className="flex rounded-md border border-line bg-surface p-px"
    >
      {METHODS.map(({ id, label }) => {
        // Only a definite false turns the e-mail tab off. Null leaves it open, so the tab doesn't
        // flash as disabled while the answer is on its way.
        const isOff = id === 'email' && mailEnabled === false;
        return (
          <button
            key={id}
            type="button"
            role="tab"
            aria-selected={id === value}
            disabled={isOff}
            title={isOff ? "Email isn't set up on this server" : undefined}
            onClick={() => onChange(id)}
            className={cn(
              'h-7 flex-1 rounded-sm px-2 text-sm whitespace-nowrap transition-colors duration-(--time-hover) disabled:opacity-50',
              id === value ? 'bg-control text-ink' : 'text-muted enabled:hover:text-ink',
            )}
          >
            {label}
          </button>
        );
      })}
    </div>
  );
}
