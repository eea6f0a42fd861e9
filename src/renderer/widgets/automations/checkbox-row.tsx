import { type ReactNode, useId } from 'react';
import { Checkbox } from '../../kit/checkbox';

interface Props {
  checked: boolean;
  onChange: (next: boolean) => void;
  children: ReactNode;
}

export function CheckboxRow({ checked, onChange, children }: Props) {
  const id = useId();
  return (
    <label htmlFor={id} className="flex h-8 shrink-0 items-center gap-2.5 text-ui text-ink">
      <Checkbox id={id} checked={checked} onChange={onChange} />
      {children}
    </label>
  );
}
