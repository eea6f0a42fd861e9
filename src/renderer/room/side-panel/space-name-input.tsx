import { Hash, LoaderCircle } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { EMPTY_SPACE_NAME, normalizeSpaceName } from '../../../common/spaces';
import { cn } from '../../lib/cn';
import { useLayer } from '../../lib/layers';
import { useAction } from '../../lib/use-action';
import { useRenamed } from '../../lib/use-renamed';

interface Props {
  initial?: string;
  placeholder: string;
  onSubmit: (name: string) => Promise<unknown>;
  /** It was saved, or given up. */
  onClose: () => void;
}

export function SpaceNameInput({ initial = '', placeholder, onSubmit, onClose }: Props) {
  const [text, setText] = useState(initial);
  const { run, pending, error, setError } = useAction();
  const field = useRef<HTMLInputElement>(null);
  useLayer(true, onClose);
  useLayoutEffect(() => {
    field.current!.focus();
    field.current!.select();
  }, []);

  const name = normalizeSpaceName(text);
  const renamed = useRenamed(initial);
  const save = () => {
    if (!name) return setError(EMPTY_SPACE_NAME);
    if (name === initial || name === renamed.before()) return onClose();
    const theirs = renamed.look();
    if (theirs) return setError(`Somebody has named it #${theirs} meanwhile. Enter replaces that.`);
    void run(() => onSubmit(name), onClose);
  };
  const Icon = pending ? LoaderCircle : Hash;
  return (
    <div>
      <div
        className={cn(
          'flex h-8 items-center gap-2.5 rounded-md border bg-page px-2',
          error ? 'border-danger' : 'border-accent',
        )}
      >
        <Icon size={14} className={cn('mx-1 shrink-0 text-muted', pending && 'animate-spin')} />
        <input
          ref={field}
          aria-label="Space name"
          aria-invalid={error !== ''}
          placeholder={placeholder}
          maxLength={60}
          readOnly={pending}
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            setError('');
          }}
          onKeyDown={(event) => event.key === 'Enter' && !event.nativeEvent.isComposing && save()}
          onBlur={() => !text.trim() && !pending && onClose()}
          className="min-w-0 flex-1 bg-transparent text-ink outline-none"
        />
      </div>
      <p
        role={error ? 'alert' : undefined}
        className={cn('px-2 py-1 text-2xs wrap-anywhere', error ? 'text-danger-text' : 'text-faint')}
      >
        {error || (name && name !== text.trim() ? `Will be #${name}` : 'Enter to save · Esc to cancel')}
      </p>
    </div>
  );
}
