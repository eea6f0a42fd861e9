import { Trash2 } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { SwarmPatch } from '../../../../common/api/swarms';
import {
  canDeleteSwarm,
  canStopSwarm,
  MAX_SWARM_RUNNING,
  MAX_SWARM_WORKERS,
  type Swarm,
} from '../../../../common/swarms';
import { Button } from '../../../kit/button';
import { Field } from '../../../kit/field';
import { Input } from '../../../kit/input';
import { Select } from '../../../kit/select';
import { cn } from '../../../lib/cn';
import { moneyText, readMoney } from '../../../lib/money';
import { relativeTime } from '../model/swarm-formats';
import { CARD } from '../model/swarm-marks';

interface Props {
  swarm: Swarm;
  busy: boolean;
  /** Tells whether it was saved. */
  onSave: (changes: SwarmPatch) => Promise<boolean>;
  onDelete: () => void;
}

export function SettingsPanel({ swarm, busy, onSave, onDelete }: Props) {
  // Only what was changed here and isn't saved yet: the rest follows the swarm, so that Save undoes no raise.
  const [edits, setEdits] = useState<{ budget?: string; maxWorkers?: number; maxRunning?: number }>({});
  const [hours, setHours] = useState('');
  const { budget = String(swarm.budgetUsd), maxWorkers = swarm.maxWorkers, maxRunning = swarm.maxRunning } = edits;

  const hasEnded = !canStopSwarm(swarm.status);
  const isUnreadable = budget !== '' && Number.isNaN(readMoney(budget));

  const save = async (event: FormEvent) => {
    event.preventDefault();
    const budgetUsd = readMoney(budget) || swarm.budgetUsd;
    const isSaved = await onSave({ budgetUsd, maxWorkers, maxRunning, ...(hours && { deadlineHours: Number(hours) }) });
    if (isSaved) setEdits((now) => (now === edits ? {} : now));
  };

  return (
    <form aria-label="Limits" onSubmit={save} className={cn(CARD, 'flex animate-rise flex-col gap-4 p-4')}>
      <fieldset disabled={hasEnded} className="grid grid-cols-2 gap-3 @4xl:grid-cols-4">
        <Field label="Budget (USD)">
          {(control) => (
            <Input
              {...control}
              inputMode="decimal"
              value={budget}
              onChange={(event) => setEdits({ ...edits, budget: moneyText(event.target.value) })}
            />
          )}
        </Field>
        <Field label="New deadline (hours from now)">
          {(control) => (
            <Input
              {...control}
              inputMode="numeric"
              placeholder={swarm.deadlineAt ? relativeTime(swarm.deadlineAt) : 'e.g. 24'}
              value={hours}
              onChange={(event) => setHours(event.target.value.replace(/\D/g, ''))}
            />
          )}
        </Field>
        <CountField
          label="Max workers"
          max={MAX_SWARM_WORKERS}
          value={maxWorkers}
          onChange={(maxWorkers) => setEdits({ ...edits, maxWorkers })}
        />
        <CountField
          label="Run in parallel"
          max={MAX_SWARM_RUNNING}
          value={maxRunning}
          onChange={(maxRunning) => setEdits({ ...edits, maxRunning })}
        />
      </fieldset>
      <div className="flex justify-between gap-2">
        <Button type="submit" busy={busy} disabled={hasEnded || isUnreadable}>
          {busy ? 'Saving…' : 'Save'}
        </Button>
        {canDeleteSwarm(swarm.status) && (
          <Button variant="danger" icon={Trash2} onClick={onDelete}>
            Delete swarm
          </Button>
        )}
      </div>
    </form>
  );
}

function CountField(props: { label: string; max: number; value: number; onChange: (value: number) => void }) {
  const { label, max, value, onChange } = props;
  return (
    <Field label={label}>
      {(control) => (
        <Select {...control} value={value} onChange={(event) => onChange(Number(event.target.value))}>
          {Array.from({ length: max }, (_, index) => index + 1).map((count) => (
            <option key={count}>{count}</option>
          ))}
        </Select>
      )}
    </Field>
  );
}
