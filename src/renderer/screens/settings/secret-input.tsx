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
