import { ExternalLink } from 'lucide-react';
import type { ComponentProps } from 'react';
import { platformConfig } from '../../../api/platform';
import { Field } from '../../../kit/field';
import { IconButton } from '../../../kit/icon-button';
import { Input } from '../../../kit/input';

interface Props extends Omit<ComponentProps<'input'>, 'onChange'> {
  label: string;
  hint?: string;
  /** The page where the value is to be had, and the name of the button that opens it. */
  help?: { url?: string; label: string };
  onChange: (value: string) => void;
}

export function TextField({ label, hint, help, onChange, ...input }: Props) {
  const helpUrl = help?.url;
  return (
    <div className="relative min-w-0 grow">
      <Field label={label} hint={hint}>
        {(control) => (
          <Input
            {...control}
            autoComplete="off"
            spellCheck={false}
            {...input}
            onChange={(event) => onChange(event.target.value)}
          />
        )}
      </Field>
      {helpUrl && (
        <span className="absolute -top-1.5 right-0">
          <IconButton
            icon={ExternalLink}
            size="sm"
            label={help.label}
            tooltip={`Get ${label}`}
            onClick={() => platformConfig.openExternal(helpUrl)}
          />
        </span>
      )}
    </div>
  );
}
