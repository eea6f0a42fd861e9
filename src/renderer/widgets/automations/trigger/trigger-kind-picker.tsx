import type { TriggerKind } from '../../../../common/automations';
import { RadioCards } from '../../../kit/radio-cards';
import { TriggerIcon } from '../automation-badges';

const KINDS: [kind: TriggerKind, label: string, hint: string][] = [
  ['manual', 'Manually', 'When you press Run'],
  ['schedule', 'On a schedule', 'Daily, weekly, monthly'],
  ['composio_event', 'When something happens', 'New email, issue, alert…'],
];

export function TriggerKindPicker({ value, onChange }: { value: TriggerKind; onChange: (kind: TriggerKind) => void }) {
  return (
    <RadioCards
      label="How it starts"
      value={value}
      onChange={onChange}
      className="grid-cols-1 @lg:grid-cols-[1fr_1fr_1.4fr] @2xl:grid-cols-3"
      options={KINDS.map(([kind, label, description]) => ({
        value: kind,
        description,
        label: (
          <>
            <span className={kind === value ? 'text-accent-text' : 'text-muted'}>
              <TriggerIcon kind={kind} />
            </span>
            {label}
          </>
        ),
      }))}
    />
  );
}
