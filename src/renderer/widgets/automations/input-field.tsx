import type { ComponentProps } from 'react';
import { Field } from '../../kit/field';
import { Input } from '../../kit/input';

interface Props extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string;
  hint?: string;
  onChange: (text: string) => void;
}

/** A labelled one-line field. */
export const InputField = ({ label, hint, onChange, ...input }: Props) => (
  <Field label={label} hint={hint}>
    {(control) => <Input {...control} {...input} onChange={(event) => onChange(event.target.value)} />}
  </Field>
);
