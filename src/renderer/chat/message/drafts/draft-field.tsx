import { type ComponentProps, type ReactNode, useId } from 'react';
import { cn } from '../../../lib/cn';
import type { DraftField } from './draft-fields';

interface Props {
  field: DraftField;
  value: string;
  onChange: (text: string) => void;
  locked: boolean;
}

function AutoTextarea({ className, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      {...rest}
      className={cn(
        'block field-sizing-content max-h-140 w-full min-w-0 resize-none wrap-anywhere text-ink',
        className,
      )}
    />
  );
}

function Count({ value, max }: { value: string; max?: number }) {
  if (!max) return null;
  return (
    <span className={cn('ml-auto text-xs tabular-nums', value.length > max ? 'text-danger-text' : 'text-faint')}>
      {value.length}/{max}
    </span>
  );
}

const LABEL = 'text-sm leading-5 wrap-anywhere text-muted';
/** A field without a frame shows its focus by the row's edge. */
const FOCUS_EDGE = 'focus-within:shadow-[inset_2px_0_0_var(--color-accent)]';

export function FieldRow({ label, htmlFor, children }: { label: string; htmlFor?: string; children: ReactNode }) {
  return (
    <div className={cn('flex gap-2 px-3.5 py-1.5', FOCUS_EDGE)}>
      <label htmlFor={htmlFor} className={cn(LABEL, 'max-w-[40%] min-w-14 shrink-0')}>
        {label}
      </label>
      <div className="flex min-w-0 flex-1 flex-col wrap-anywhere">{children}</div>
    </div>
  );
}

/** One argument of a draft. Locked, it can still be read, scrolled and copied. */
export function DraftFieldEditor({ field: { label, shape, isJson, max }, value, onChange, locked }: Props) {
  const id = useId();
  const input: ComponentProps<'textarea'> = {
    id,
    value,
    readOnly: locked,
    spellCheck: shape !== 'row' && !isJson,
    onChange: (event) => onChange(event.target.value),
  };
  const mono = isJson && 'font-mono text-sm leading-5';
  if (shape === 'body') {
    return (
      <div className={FOCUS_EDGE}>
        <AutoTextarea {...input} aria-label={label} className={cn('min-h-15.5 px-3.5 py-2.5 leading-[21px]', mono)} />
      </div>
    );
  }
  if (shape === 'row') {
    return (
      <FieldRow label={label} htmlFor={id}>
        {/* One line that wraps: an input would hide the end of a long list of recipients. */}
        <AutoTextarea
          {...input}
          rows={1}
          className={cn(mono)}
          onKeyDown={(event) => event.key === 'Enter' && !isJson && event.preventDefault()}
        />
        <Count value={value} max={max} />
      </FieldRow>
    );
  }
  return (
    <div className="px-3.5 pt-1.5 pb-2.5">
      <div className="mb-1 flex items-baseline gap-2">
        <label htmlFor={id} className={LABEL}>
          {label}
        </label>
        <Count value={value} max={max} />
      </div>
      <AutoTextarea
        {...input}
        className={cn('min-h-13.5 rounded-md border border-line bg-page px-2.5 py-1.5 focus:border-accent', mono)}
      />
    </div>
  );
}
