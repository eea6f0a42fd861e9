import { Trash2 } from 'lucide-react';
import { editOf } from '../../../../common/fingerprint';
import {
  canDeleteSwarm,
  canStopSwarm,
  MAX_SWARM_RUNNING,
  MAX_SWARM_WORKERS,
  type Swarm,
  type SwarmSnapshot,
} from '../../../../common/swarms';
import { updateSwarm } from '../../../api/swarms';
import { Button } from '../../../kit/button';
import { ChoiceField } from '../../../kit/choice';
import { Form } from '../../../kit/form';
import { InputField } from '../../../kit/input-field';
import { cn } from '../../../lib/cn';
import { moneyText, readMoney } from '../../../lib/money';
import { useRecordForm } from '../../../state/record-form';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import { deadlineText } from '../model/swarm-formats';
import { CARD } from '../model/swarm-marks';
import type { SwarmControls } from './use-swarm';

interface Props {
  swarm: Swarm;
  controls: SwarmControls;
  onChoosePlace: () => void;
}

const formOf = ({ budgetUsd, maxWorkers, maxRunning, deadlineHours }: Swarm) => ({
  budget: String(budgetUsd),
  maxWorkers,
  maxRunning,
  deadline: { hours: '', insteadOf: deadlineHours },
});

const patchOf = ({ budget, deadline, ...limits }: ReturnType<typeof formOf>, { budgetUsd }: Swarm) => ({
  budgetUsd: readMoney(budget) || budgetUsd,
  ...limits,
  deadlineHours: deadline.hours ? Number(deadline.hours) : undefined,
});

const upTo = (max: number) => Array.from({ length: max }, (_, index) => [index + 1, `${index + 1}`] as const);

export function SettingsPanel({ swarm, controls, onChoosePlace }: Props) {
  const draft = useRecordForm({
    place: `swarm:${swarm.id}:settings`,
    record: swarm,
    canChange: true,
    formOf,
    texts: false,
    request: (form, began, now) => updateSwarm(swarm.id, editOf(now, patchOf(form, now), patchOf(began, now))),
    recordIn: (answer: SwarmSnapshot) => answer.swarm,
    ...controls,
  });
  const { budget, maxWorkers, maxRunning, deadline } = draft.value;

  const busy = controls.busy.includes('settings');
  const hasEnded = !canStopSwarm(swarm.status);
  const isUnreadable = budget !== '' && Number.isNaN(readMoney(budget));

  return (
    <Form
      aria-label="Limits"
      onSubmit={() => controls.saveSettings(draft.save)}
      className={cn(CARD, 'flex animate-rise flex-col gap-4 p-4')}
    >
      <DraftNote draft={draft} />
      <fieldset disabled={hasEnded} className="grid grid-cols-2 gap-3 @4xl:grid-cols-4">
        <InputField
          label="Budget (USD)"
          inputMode="decimal"
          value={budget}
          onChange={(text) => draft.change({ budget: moneyText(text) })}
        />
        <InputField
          label="New deadline (hours from now)"
          inputMode="numeric"
          placeholder={swarm.deadlineAt ? deadlineText(swarm) : 'e.g. 24'}
          value={deadline.hours}
          onChange={(text) => draft.change({ deadline: { ...formOf(swarm).deadline, hours: text.replace(/\D/g, '') } })}
        />
        <ChoiceField
          label="Max workers"
          options={upTo(MAX_SWARM_WORKERS)}
          value={maxWorkers}
          onChange={(maxWorkers) => draft.change({ maxWorkers })}
        />
        <ChoiceField
          label="Run in parallel"
          options={upTo(MAX_SWARM_RUNNING)}
          value={maxRunning}
          onChange={(maxRunning) => draft.change({ maxRunning })}
        />
      </fieldset>
      <div className="flex gap-2">
        <Button type="submit" busy={busy} disabled={hasEnded || isUnreadable || draft.isOvertaken}>
          {busy ? 'Saving…' : 'Save'}
        </Button>
        {!hasEnded && <Button onClick={onChoosePlace}>Change where it runs</Button>}
        {canDeleteSwarm(swarm.status) && (
          <Button variant="danger" icon={Trash2} className="ml-auto" onClick={controls.remove}>
            Delete swarm
          </Button>
        )}
      </div>
    </Form>
  );
}
