import { Plus, Trash2 } from 'lucide-react';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { Input } from '../../../kit/input';
import { Select } from '../../../kit/select';
import type { FilterRow } from './trigger-draft';

const emptyRow: FilterRow = { path: '', op: 'equals', value: '' };

interface Props {
  label: string;
  rows: FilterRow[];
  onChange: (rows: FilterRow[]) => void;
}

export function FilterEditor({ label, rows, onChange }: Props) {
  return (
    <fieldset className="flex min-w-0 flex-col gap-1.5">
      <legend className="mb-1.5 text-ui font-medium text-secondary">{label}</legend>
      {rows.map((row, index) => (
        <Condition
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no identity and no state of their own
          key={index}
          row={row}
          onChange={(patch) => onChange(rows.with(index, { ...row, ...patch }))}
          onRemove={() => onChange(rows.toSpliced(index, 1))}
        />
      ))}
      <Button
        size="sm"
        variant="ghost"
        icon={Plus}
        className="self-start"
        onClick={() => onChange([...rows, emptyRow])}
      >
        Add condition
      </Button>
    </fieldset>
  );
}

interface ConditionProps {
  row: FilterRow;
  onChange: (patch: Partial<FilterRow>) => void;
  onRemove: () => void;
}

function Condition({ row: { path, op, value }, onChange, onRemove }: ConditionProps) {
  return (
    <div className="grid grid-cols-[1fr_104px_1fr_auto] gap-1.5">
      <Input
        aria-label="Path"
        className="font-mono text-sm"
        placeholder="payload.subject"
        spellCheck={false}
        value={path}
        onChange={(event) => onChange({ path: event.target.value })}
      />
      <Select
        aria-label="Operator"
        value={op}
        onChange={(event) => onChange({ op: event.target.value as FilterRow['op'] })}
      >
        <option>equals</option>
        <option>contains</option>
        <option>exists</option>
      </Select>
      {op === 'exists' ? (
        <Select
          aria-label="Value"
          value={String(value !== 'false')}
          onChange={(event) => onChange({ value: event.target.value })}
        >
          <option>true</option>
          <option>false</option>
        </Select>
      ) : (
        <Input
          aria-label="Value"
          placeholder="value"
          value={value}
          onChange={(event) => onChange({ value: event.target.value })}
        />
      )}
      <IconButton icon={Trash2} label="Remove condition" danger onClick={onRemove} />
    </div>
  );
}
