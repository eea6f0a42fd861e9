import { ChevronDown } from 'lucide-react';
import { Fragment, type ReactNode, useId, useRef } from 'react';
import { Label } from '../../kit/label';
import { menuRowClass } from '../../kit/menu-item';
import { cn } from '../../lib/cn';
import { PromptMenu } from './prompt-menu';

export interface PromptModel {
  value: string;
  label: string;
  icon?: ReactNode;
  /** A short badge. */
  hint?: string;
  /** A heading over this and the following ones of the same group. */
  group?: string;
  disabled?: boolean;
}

interface Props {
  models: readonly PromptModel[];
  value: string;
  onChange: (value: string) => void;
  disabled: boolean;
  /** Why it is disabled. */
  lockReason?: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function ModelPicker({ models, value, onChange, disabled, lockReason, open, onOpenChange }: Props) {
  const id = useId();
  const button = useRef<HTMLButtonElement>(null);
  const current = models.find((model) => model.value === value);
  return (
    <>
      {/* A disabled button hears no pointer, so the reason belongs to what is around it. */}
      <span className="flex min-w-0" title={disabled ? lockReason : undefined}>
        <button
          ref={button}
          id={id}
          type="button"
          aria-label={current && `Choose model: ${current.label}`}
          aria-haspopup="menu"
          aria-expanded={open}
          disabled={disabled}
          onClick={() => onOpenChange(!open)}
          className="flex h-8 min-w-0 items-center gap-1.5 rounded-full px-2.5 text-ui text-secondary transition-colors duration-(--time-hover) hover:bg-control hover:text-ink disabled:pointer-events-none disabled:opacity-50 aria-expanded:bg-control"
        >
          {current?.icon}
          <span className="max-w-44 min-w-0 truncate">{current?.label ?? 'Choose model'}</span>
          <ChevronDown size={14} className="shrink-0 text-muted" />
        </button>
      </span>
      <PromptMenu open={open} onClose={() => onOpenChange(false)} anchor={button} labelledBy={id}>
        {models.map((model, index) => (
          <Fragment key={model.value}>
            {model.group && model.group !== models[index - 1]?.group && (
              <Label className="px-2 pt-2 pb-1">{model.group}</Label>
            )}
            <button
              type="button"
              role="menuitemradio"
              aria-checked={model.value === value}
              disabled={model.disabled}
              onClick={() => {
                onOpenChange(false);
                onChange(model.value);
              }}
              className={cn(menuRowClass, model.value === value && 'bg-control text-ink')}
            >
              {model.icon}
              <span className="min-w-0 truncate">{model.label}</span>
              {model.hint && (
                <span className="ml-auto rounded-full bg-success-soft px-1.5 text-2xs text-success-text">
                  {model.hint}
                </span>
              )}
            </button>
          </Fragment>
        ))}
      </PromptMenu>
    </>
  );
}
