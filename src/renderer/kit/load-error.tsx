import { cn } from '../lib/cn';
import { STILL_STARTING } from '../lib/no-answer';
import { Banner } from './banner';
import { Button } from './button';

interface Props {
  message: string;
  onRetry: () => void;
  className?: string;
}

/** A load that failed: its sentence and another try, above the last good list when there is one. */
export function LoadError({ message, onRetry, className }: Props) {
  // Nothing is broken then.
  const isFailure = message !== STILL_STARTING;
  return (
    <Banner
      tone={isFailure ? 'danger' : 'neutral'}
      className={className}
      action={
        <Button
          size="sm"
          variant="ghost"
          className={cn(isFailure && 'text-danger-text hover:bg-danger-soft hover:text-danger-text')}
          onClick={onRetry}
        >
          Try again
        </Button>
      }
    >
      {message}
    </Banner>
  );
}
