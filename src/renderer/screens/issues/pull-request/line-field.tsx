import { type FormEvent, useState } from 'react';
import { patchShowsLine } from '../../../../common/pull-requests';
import { Input } from '../../../kit/input';

/** The keyboard's way to a line comment. While it has the focus it takes the place of the hint for the mouse. */
export function LineField({ patch, onLine }: { patch: string; onLine: (line: number) => void }) {
  const [digits, setDigits] = useState('');
  const [isRefused, setRefused] = useState(false);
  const change = (typed: string) => {
    setDigits(typed.replace(/\D/g, ''));
    setRefused(false);
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!patchShowsLine(patch, Number(digits))) return setRefused(true);
    setDigits('');
    onLine(Number(digits));
  };
  return (
    <>
      <form onSubmit={submit} className="peer flex items-center gap-2 not-focus-within:sr-only">
        {isRefused && (
          <span role="alert" className="text-danger-text">
            That line isn’t in the diff.
          </span>
        )}
        <Input
          aria-label="Line number to comment on"
          aria-invalid={isRefused || undefined}
          placeholder="Line number to comment on"
          inputMode="numeric"
          className="h-7 w-48"
          value={digits}
          onChange={(event) => change(event.target.value)}
        />
      </form>
      <span className="peer-focus-within:hidden">Click a line number to comment</span>
    </>
  );
}
