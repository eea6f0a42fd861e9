import type { ComponentProps, ReactNode } from 'react';
import { Field } from './field';
import { Input } from './input';

interface Props extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string;
  hint?: ReactNode;
  onChange: (text: string) => void;
}

/** A labelled one-line field. */
export const InputField = ({ label, hint, onChange, ...input }: Props) => (
  <Field label={label} hint={hint}>
    {(control) => <Input {...control} {...input} onChange={(event) => onChange(event.target.value)} />}
  </Field>
);
