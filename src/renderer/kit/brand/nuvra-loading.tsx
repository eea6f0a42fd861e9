import { useEffect, useEffectEvent } from 'react';
import { cn } from '../../lib/cn';
import { LogoMark } from './logo-mark';

interface Props {
  /** The form that covers the window while the page starts. */
  startup?: boolean;
  message?: string;
  /** Called once the logo has been shown. */
  onComplete?: () => void;
  className?: string;
}

/** The app's one loading view: the logo and what is going on. */
export function NuvraLoading({ startup = false, message = 'Loading…', onComplete, className }: Props) {
  const complete = useEffectEvent(() => onComplete?.());
  useEffect(() => complete(), []);

  return (
    <div
      role="status"
      aria-busy
      aria-label={startup ? 'Starting Nuvra' : 'Loading Nuvra'}
      className={cn('flex size-full flex-col items-center justify-center gap-3 overflow-y-auto bg-page p-6', className)}
    >
      {/* What loads at once shows no logo in between. */}
      <div className={cn('flex flex-col items-center gap-3', !startup && 'animate-rise [animation-delay:150ms]')}>
        <LogoMark size={startup ? 56 : 36} />
        <p className="text-center font-medium tracking-wide text-muted">{message}</p>
      </div>
    </div>
  );
}

export const TabLoading = () => <NuvraLoading />;
