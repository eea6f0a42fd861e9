/*
 * Draws a round button and the menu anchored to it, while the caller owns the open state. A click
 * on the button asks for the opposite of `open`, and closing the menu or choosing an entry asks
 * for false; nothing moves until the caller passes a new `open`. A chosen entry is then reported
 * by its value.
 */
import { Plus } from 'lucide-react';
import { type ReactNode, useId, useRef } from 'react';
import { menuRowClass } from '../../kit/menu-item';
import { Tooltip } from '../../kit/tooltip';
import { cn } from '../../lib/cn';
import { PromptMenu } from './prompt-menu';

export interface PromptAction {
  /**
   * Handed to `onAction` and also used as the React key, so it must be unique within one menu.
   */
  value: string;
  label: string;
  icon?: ReactNode;
  description?: string;
  /**
   * Blocks this entry alone; the `disabled` of the props blocks the "+" button.
   */
  disabled?: boolean;
}

interface Props {
  actions: readonly PromptAction[];
  onAction?: (value: string) => void;
  disabled: boolean;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** The "+" button with what can be added to a prompt. */
export function ActionsMenu({ actions, onAction, disabled, open, onOpenChange }: Props) {
  // Names the menu after its button: the same id goes to `labelledBy`.
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  return (
    <>
      <Tooltip label="Add to prompt" side="top">
        <button
          ref={button}
          id={id}
          type="button"
          aria-label="Add to prompt"
          aria-haspopup="menu"
          aria-expanded={open}
          disabled={disabled}
          onClick={() => onOpenChange(!open)}
          className="flex size-8 shrink-0 items-center justify-center rounded-full text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink disabled:pointer-events-none disabled:opacity-50 aria-expanded:bg-control"
        >
          <Plus size={18} className={cn('transition-transform duration-(--time-turn)', open && 'rotate-45')} />
        </button>
      </Tooltip>
      <PromptMenu open={open} onClose={() => onOpenChange(false)} anchor={button} labelledBy={id} matchComposerWidth>
        {actions.map(({ value, label, icon, description, disabled }) => (
          <button
            key={value}
            type="button"
            role="menuitem"
            disabled={disabled}
            onClick={() => {
              // Closing is asked for first, so that whatever the action sets in the caller comes
              // after it and has the last word.
              onOpenChange(false);
              onAction?.(value);
            }}
            className={menuRowClass}
          >
            {icon}
            <span className="shrink-0 text-ink">{label}</span>
            {description && <span className="min-w-0 truncate text-sm text-muted">{description}</span>}
          </button>
        ))}
      </PromptMenu>
    </>
  );
}
