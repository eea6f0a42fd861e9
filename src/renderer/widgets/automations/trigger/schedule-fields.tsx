import { ChoiceField } from '../../../kit/choice';
import { InputField } from '../../../kit/input-field';
import type { DraftProps } from './trigger-draft';

const PRESETS = [
  ['weekdays', 'Every weekday'],
  ['daily', 'Every day'],
  ['weekly', 'Every week'],
  ['monthly', 'Every month (1st)'],
  ['custom', 'Custom (RRULE)'],
] as const;

const WEEKDAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'].map(
  (name) => [name.slice(0, 2).toUpperCase(), name] as const,
);

const MISFIRES = [
  ['skip', 'Skip it'],
  ['run_once', 'Run once when back'],
  ['catch_up', 'Run every missed time'],
] as const;

export function ScheduleFields({ draft, update }: DraftProps) {
  return (
    <div className="flex flex-col gap-3">
      <div
        className={`grid gap-3 ${['weekly', 'custom'].includes(draft.preset) ? '@lg:grid-cols-3' : '@lg:grid-cols-2'}`}
      >
        <ChoiceField label="Repeats" value={draft.preset} options={PRESETS} onChange={(preset) => update({ preset })} />
        {draft.preset === 'weekly' && (
          <ChoiceField
            label="On"
            value={draft.weekday}
            options={WEEKDAYS}
            onChange={(weekday) => update({ weekday })}
          />
        )}
        {draft.preset === 'custom' ? (
          <div className="@lg:col-span-2">
            <InputField
              label="RRULE"
              className="font-mono text-sm"
              placeholder="FREQ=DAILY;BYHOUR=9;BYMINUTE=0"
              spellCheck={false}
              value={draft.customRrule}
              onChange={(customRrule) => update({ customRrule })}
            />
          </div>
        ) : (
          <InputField label="At" type="time" value={draft.time} onChange={(time) => update({ time })} />
        )}
      </div>
      <div className="grid gap-3 @lg:grid-cols-2">
        <InputField
          label="Timezone"
          placeholder="America/Los_Angeles"
          spellCheck={false}
          value={draft.timezone}
          onChange={(timezone) => update({ timezone })}
        />
        <ChoiceField
          label="If a run was missed"
          value={draft.misfirePolicy}
          options={MISFIRES}
          onChange={(misfirePolicy) => update({ misfirePolicy })}
        />
      </div>
    </div>
  );
}
