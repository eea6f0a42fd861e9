import { useEffect, useEffectEvent, useState } from 'react';
import { cn } from '../../lib/cn';
import { hasGraphicsCard } from '../../lib/graphics-card';
import { useTabActive } from '../../lib/on-view';
import { LogoMark } from './logo-mark';
import type { GlassIconReveal } from './reveal/glass-icon-reveal';
import { useLoadingTheme } from './use-loading-theme';

/** What loads sooner shows no logo in between, and makes no graphics context. */
const IN_TAB_DELAY_MS = 150;
/** Whatever happens to the reveal, the start waits no longer for it. */
const STARTUP_DEADLINE_MS = 2500;

const THEMES = {
  dark: { look: 'dark', background: '#141414', logoColor: '#ffffff', plateColor: '#111111' },
  light: { look: 'light', background: '#fafafa', logoColor: '#18181b', plateColor: '#ffffff' },
} as const;
/** The logo's share of the tile at the end of each look. */
const STILL_SCALE = { dark: 0.72, light: 0.483 };

interface Props {
  /** The form that covers the window while the page starts. */
  startup?: boolean;
  message?: string;
  /** Called once the logo has been shown, and perhaps again. */
  onComplete?: () => void;
  className?: string;
}

/** The logo through its tile of glass. Without a graphics card it stands still, and the reveal is never loaded. */
function NuvraLogoReveal({ startup, onComplete }: Pick<Props, 'startup' | 'onComplete'>) {
  const theme = THEMES[useLoadingTheme() ? 'dark' : 'light'];
  const isActive = useTabActive();
  const [Reveal, setReveal] = useState<typeof GlassIconReveal | null>(null);
  const complete = useEffectEvent(() => onComplete?.());

  useEffect(() => {
    if (!isActive) return;
    let gone = false;
    const begin = () => {
      if (gone) return;
      if (!hasGraphicsCard()) return complete();
      // Not through `dynamic`, whose own fallback this is.
      import('./reveal/glass-icon-reveal').then(
        (module) => gone || setReveal(() => module.GlassIconReveal),
        () => gone || complete(),
      );
    };
    if (startup) begin();
    const timer = startup ? setTimeout(complete, STARTUP_DEADLINE_MS) : setTimeout(begin, IN_TAB_DELAY_MS);
    return () => {
      gone = true;
      clearTimeout(timer);
    };
  }, [startup, isActive]);

  const tileSize = startup ? 180 : 120;
  const box = cn('w-full max-w-105', startup ? 'h-[min(320px,50vh)]' : 'h-[min(220px,45vh)]');
  if (!Reveal || !isActive) {
    return (
      <div
        style={{ color: theme.logoColor }}
        className={cn(box, 'flex min-h-0 items-center justify-center *:max-h-2/5 *:max-w-2/5')}
      >
        <LogoMark size={tileSize * STILL_SCALE[theme.look]} />
      </div>
    );
  }
  return (
    <Reveal
      logo="/images/logos.svg"
      label="Nuvra"
      {...theme}
      iconPlate={false}
      tileSize={tileSize}
      loop={!startup}
      speed={startup ? 2 : 1.5}
      hold={1.2}
      onComplete={onComplete}
      className={box}
    />
  );
}

/** The app's one loading view: the logo and what is going on. */
export function NuvraLoading({ startup = false, message = 'Loading…', onComplete, className }: Props) {
  return (
    <div
      role="status"
      aria-busy
      aria-label={startup ? 'Starting Nuvra' : 'Loading Nuvra'}
      className={cn('relative size-full overflow-y-auto bg-page p-6', className)}
    >
      {startup && <div aria-hidden className="desktop-drag absolute inset-x-0 top-0 h-9" />}
      <div
        className={cn('flex h-full flex-col items-center justify-center gap-3', !startup && 'animate-rise')}
        style={{ animationDelay: `${IN_TAB_DELAY_MS}ms` }}
      >
        <NuvraLogoReveal startup={startup} onComplete={onComplete} />
        <p className="text-center font-medium tracking-wide text-muted">{message}</p>
      </div>
    </div>
  );
}

export const TabLoading = () => <NuvraLoading />;
