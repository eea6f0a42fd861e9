import { useState } from 'react';
import { Input } from '../../../kit/input';
import { InputField } from '../../../kit/input-field';
import { CheckField } from '../field-group';
import { MachineAccessFields } from '../machine-access-fields';
import { MAX_MACHINE_NAME } from '../machine-name-editor';
import { MAX_FLEET, MIN_FLEET, type SetupForm } from './setup-form';

interface Props {
  orgId: string | null;
  form: SetupForm;
  onChange: (patch: Partial<SetupForm>) => void;
}

export function SettingsStep({ orgId, form, onChange }: Props) {
  const isTeam = form.kind === 'team';
  // While it is typed in, the field may be empty; otherwise clearing it and typing 7 would give 27.
  const [typedCount, setTypedCount] = useState<string | null>(null);
  return (
    <div className="flex flex-col gap-4">
      <InputField
        label="Name"
        hint="Leave empty to use the machine's hostname."
        maxLength={MAX_MACHINE_NAME}
        placeholder={isTeam ? 'e.g. build-server' : 'e.g. my-azure-vm'}
        value={form.name}
        onChange={(name) => onChange({ name })}
      />
      {isTeam && orgId && <MachineAccessFields orgId={orgId} {...form} onChange={onChange} />}
      <div className="flex items-center gap-3 rounded-md border border-line px-2.5 py-2.5">
        <CheckField
          title="Connect several identical VMs"
          hint="One command for a fleet — each machine is numbered (build-server 2, 3…)."
          checked={form.fleet}
          onChange={(fleet) => onChange({ fleet })}
        />
        {form.fleet && (
          <Input
            type="number"
            aria-label="How many machines"
            min={MIN_FLEET}
            max={MAX_FLEET}
            value={typedCount ?? form.fleetCount}
            onChange={({ target }) => {
              setTypedCount(target.value);
              onChange({ fleetCount: Number(target.value) || MIN_FLEET });
            }}
            onBlur={() => setTypedCount(null)}
            className="w-16 shrink-0 tabular-nums"
          />
        )}
      </div>
    </div>
  );
}
