import { type ReactNode, useId } from 'react';

interface Props {
  label: string;
  hint?: ReactNode;
  /** What is wrong, in place of the hint. */
  error?: string;
  /** The control, given the id and the attributes that tie it to its label and to the line under it. */
  children: (control: { id: string; 'aria-describedby'?: string; 'aria-invalid'?: true }) => ReactNode;
}

/** A labelled control with one line under it. */
export function Field({ label, hint, error, children }: Props) {
  const id = useId();
  const note = error || hint;
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="text-ui font-medium text-secondary">
        {label}
      </label>
      {children({
        id,
        'aria-describedby': note ? `${id}-note` : undefined,
        'aria-invalid': error ? true : undefined,
      })}
      {note && (
        <p
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={error ? 'text-sm text-danger-text' : 'text-sm text-muted'}
        >
          {note}
        </p>
      )}
    </div>
  );
}
