import { type ReactNode, useId } from 'react';

/** Several controls under one label. */
export function FormGroup({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't be narrower than what is in it
    <div role="group" aria-labelledby={id} className="flex min-w-0 flex-col gap-1.5">
      <span id={id} className="text-ui font-medium text-secondary">
        {label}
      </span>
      {children}
    </div>
  );
}
