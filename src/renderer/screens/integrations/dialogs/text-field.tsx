/*
 * Wraps the kit's input field for the connect dialogs and can lay a button over its corner that
 * opens a help page.
 */
import { ExternalLink } from 'lucide-react';
import type { ComponentProps } from 'react';
import { platformConfig } from '../../../api/platform';
import { IconButton } from '../../../kit/icon-button';
import { InputField } from '../../../kit/input-field';

interface Props extends ComponentProps<typeof InputField> {
  /** The page where the value is to be had, and the name of the button that opens it. */
  help?: { url?: string; label: string };
}

export function TextField({ help, ...field }: Props) {
  // A constant keeps its narrowed type inside the click handler, which a property of help
  // wouldn't.
  const helpUrl = help?.url;
  // The caller's props come after the two defaults and so can override them.
  return (
    <div className="relative min-w-0 grow">
      <InputField autoComplete="off" spellCheck={false} {...field} />
      {helpUrl && (
        <span className="absolute -top-1.5 right-0">
          <IconButton
            icon={ExternalLink}
            size="sm"
            label={help.label}
            tooltip={`Get ${field.label}`}
            onClick={() => platformConfig.openExternal(helpUrl)}
          />
        </span>
      )}
    </div>
  );
}
