/*
 * Lays out form controls with their texts: a heading over several controls, or one checkbox tied
 * to its title and hint.
 */
import { type ReactNode, useId } from 'react';
import { Checkbox } from '../../kit/checkbox';

/** Several controls under one title. */
export function FieldGroup({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-ui font-medium text-secondary">{title}</p>
      {children}
    </div>
  );
}

interface CheckFieldProps {
  title: string;
  hint: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

/**
 * The label wraps the hint too, so a click on either text toggles the box. The aria-label keeps
 * the spoken name down to the title, and the hint is read as its description.
 */
export function CheckField({ title, hint, checked, onChange }: CheckFieldProps) {
  const id = useId();
  return (
    <label htmlFor={id} className="flex min-w-0 flex-1 items-start gap-2.5">
      <Checkbox id={id} aria-label={title} aria-describedby={`${id}-hint`} checked={checked} onChange={onChange} />
      <span className="-mt-px flex flex-col">
        <span className="text-ui font-medium">{title}</span>
        <span id={`${id}-hint`} className="text-sm text-muted">
          {hint}
        </span>
      </span>
    </label>
  );
}
