import { Search, X } from 'lucide-react';
import { useRef } from 'react';
import { cn } from '../lib/cn';
import { IconButton } from './icon-button';
import { Input } from './input';

interface Props {
  label: string;
  placeholder: string;
  value: string;
  onChange: (text: string) => void;
  /** After the clear button has emptied the field. */
  onClear?: () => void;
  className?: string;
}

/** The search field over a page's list. It takes the free width of its row. */
export function SearchInput({ label, placeholder, value, onChange, onClear, className }: Props) {
  const field = useRef<HTMLInputElement>(null);
  const clear = () => {
    onChange('');
    onClear?.();
    // The button goes with the text.
    field.current?.focus();
  };
  return (
    <div className={cn('relative min-w-0 flex-1', className)}>
      <Search size={14} className="pointer-events-none absolute top-2.25 left-2.5 text-muted" />
      <Input
        ref={field}
        aria-label={label}
        placeholder={placeholder}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        className="bg-surface px-8"
      />
      {value && (
        <IconButton icon={X} size="sm" label="Clear search" onClick={clear} className="absolute top-0.5 right-0.5" />
      )}
    </div>
  );
}
