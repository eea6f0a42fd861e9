import type { ComponentProps } from 'react';
import { Input } from '../../kit/input';

/** A field for a key or token, which is sent once and never shown. */
export function SecretInput(props: ComponentProps<'input'>) {
  return (
    <Input
      type="password"
      autoComplete="off"
      spellCheck={false}
      className="w-auto min-w-0 flex-1 basis-40 font-mono"
      {...props}
    />
  );
}

/** The line of a secret's field and its buttons; Enter submits it. */
export function SecretForm({ onSave, ...rest }: { onSave: () => void } & ComponentProps<'form'>) {
  return (
    <form
      className="flex flex-wrap gap-2"
      onSubmit={(event) => {
        event.preventDefault();
        onSave();
      }}
      {...rest}
    />
  );
}
