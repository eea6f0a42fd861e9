import type { ComponentProps, ReactNode } from 'react';
import { Field } from './field';
import { Select } from './select';

export interface ChoiceProps<V extends string | number>
  extends Omit<ComponentProps<typeof Select>, 'value' | 'onChange'> {
  value: V;
  options: readonly (readonly [value: V, label: string])[];
  onChange: (value: V) => void;
  /** Stands there while no option is the value, as when that is gone or the options are still loading. */
  empty?: string;
}

/** A select of plain values. Without options there is nothing to choose. */
export const Choice = <V extends string | number>({ value, options, onChange, empty, ...rest }: ChoiceProps<V>) => (
  <Select
    value={value}
    disabled={options.length === 0}
    onChange={({ target }) => onChange(options.find(([each]) => String(each) === target.value)![0])}
    {...rest}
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
);

export const ChoiceField = <V extends string | number>({
  label,
  hint,
  ...choice
}: ChoiceProps<V> & { label: string; hint?: ReactNode }) => (
  <Field label={label} hint={hint}>
    {(control) => <Choice {...control} {...choice} />}
  </Field>
);
