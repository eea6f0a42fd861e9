import { Banner } from './banner';
import { Button } from './button';

/** A load that failed: its sentence and another try, above the last good list when there is one. */
export function LoadError({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <Banner
      tone="danger"
      action={
        <Button
          size="sm"
          variant="ghost"
          className="text-danger-text hover:bg-danger-soft hover:text-danger-text"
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
