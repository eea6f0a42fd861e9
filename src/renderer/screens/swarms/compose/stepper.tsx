import { Minus, Plus } from 'lucide-react';
import { IconButton } from '../../../kit/icon-button';

interface Props {
  label: string;
  value: number;
  min: number;
  max: number;
  onChange: (value: number) => void;
}

/** A small number within bounds. */
export function Stepper({ label, value, min, max, onChange }: Props) {
  const button = { size: 'sm', tooltip: '' } as const;
  return (
    <div className="flex flex-col gap-1.5">
      <span className="text-ui font-medium text-secondary">{label}</span>
      <div className="flex h-8 items-center justify-between rounded-md border border-line bg-page px-px">
        <IconButton
          {...button}
          icon={Minus}
          label={`Decrease ${label}`}
          onClick={() => onChange(Math.max(min, value - 1))}
        />
        <output aria-label={label} className="text-ui text-ink tabular-nums">
          {value}
        </output>
        <IconButton
          {...button}
          icon={Plus}
          label={`Increase ${label}`}
          onClick={() => onChange(Math.min(max, value + 1))}
        />
      </div>
    </div>
  );
}
