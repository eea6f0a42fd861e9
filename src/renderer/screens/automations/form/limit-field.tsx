import { type AutomationPolicy, MAX_AUTOMATION_POLICY } from '../../../../common/automations';
import { InputField } from '../../../kit/input-field';

interface Props<Name extends keyof AutomationPolicy> {
  label: string;
  name: Name;
  limits: Record<Name, number>;
  onChange: (limit: Partial<AutomationPolicy>) => void;
}

/** A number beyond the bounds stays as typed; the server brings it to the nearest one. */
export const LimitField = <Name extends keyof AutomationPolicy>({ label, name, limits, onChange }: Props<Name>) => (
  <InputField
    label={label}
    type="number"
    min={1}
    max={MAX_AUTOMATION_POLICY[name]}
    value={limits[name]}
    onChange={(text) => onChange({ [name]: Number(text) || 1 })}
  />
);
