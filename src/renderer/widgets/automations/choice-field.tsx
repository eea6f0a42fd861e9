import { Field } from '../../kit/field';
import { Select } from '../../kit/select';

interface Props<V extends string> {
  label: string;
  value: V;
  options: readonly (readonly [value: V, label: string])[];
  onChange: (value: V) => void;
  /** Stands there while no option is the value. */
  empty?: string;
}

/** A labelled select. Without options there is nothing to choose. */
export function ChoiceField<V extends string>({ label, value, options, onChange, empty }: Props<V>) {
  return (
    <Field label={label}>
      {(control) => (
        <Select
          {...control}
          value={value}
          disabled={options.length === 0}
          onChange={(event) => onChange(event.target.value as V)}
        >
          {!options.some(([each]) => each === value) && (
            <option value={value} disabled>
              {empty}
            </option>
          )}
          {options.map(([each, name]) => (
            <option key={each} value={each}>
              {name}
            </option>
          ))}
        </Select>
      )}
    </Field>
  );
}
