import { type ComponentProps, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { cn } from '../../../lib/cn';
import { type RevealEngine, type RevealInputs, startEngine } from './engine';
import { loadLogo, logoUrl } from './logo';
import { LOOKS, type RevealSettings } from './looks';

/** The settings that are props of their own. */
const SETTING_PROPS = [
  'background',
  'logoColor',
  'plateColor',
  'iconPlate',
  'keepPlate',
  'originalColors',
  'tileSize',
  'logoScale',
  'finalScale',
  'logoOffset',
  'hold',
] as const;
type SettingProp = (typeof SETTING_PROPS)[number];

interface Props extends ComponentProps<'div'>, Partial<Pick<RevealSettings, SettingProp>> {
  /** The address of a picture, or SVG markup. */
  logo: string;
  look?: keyof typeof LOOKS;
  loop?: boolean;
  speed?: number;
  /** Shows this moment and stands still. */
  time?: number;
  /** Any other settings; they come last. */
  tuning?: Partial<RevealSettings>;
  label?: string;
  /** Called at the end of a reveal that doesn't loop, and at any failure. */
  onComplete?: () => void;
  /** Draws without a graphics card too, which is only fast enough to look at single frames. */
  allowSoftware?: boolean;
}

function maskOf(logo: string): string {
  try {
    return `url(${JSON.stringify(logoUrl(logo))}) center / contain no-repeat`;
  } catch {
    return 'linear-gradient(transparent, transparent)';
  }
}

/** A logo that comes through a tile of glass. It stands still until that can be drawn, and when it can't. */
export function GlassIconReveal({
  logo,
  look = 'light',
  loop = true,
  speed = 1,
  time,
  tuning,
  label = 'Logo',
  onComplete,
  allowSoftware,
  className,
  style,
  onClick,
  ...rest
}: Props) {
  const isSetting = ([name]: [string, unknown]) => SETTING_PROPS.includes(name as SettingProp);
  const entries = Object.entries(rest);
  // As text, so that equal settings in a new object draw nothing.
  const given = JSON.stringify({ ...Object.fromEntries(entries.filter(isSetting)), ...tuning });
  const settings = useMemo((): RevealSettings => ({ ...LOOKS[look], ...JSON.parse(given) }), [look, given]);

  const inputs: RevealInputs = { settings, loop, speed, time, onComplete, allowSoftware };
  const live = useRef(inputs);
  useLayoutEffect(() => {
    live.current = inputs;
  });

  const wrap = useRef<HTMLDivElement>(null);
  const engine = useRef<RevealEngine>(null);
  const [isStill, setStill] = useState(true);
  useEffect(() => {
    let isOver = false;
    const fail = () => {
      if (isOver) return;
      isOver = true;
      started?.dispose();
      setStill(true);
      live.current.onComplete?.();
    };
    const started = startEngine(wrap.current!, live, fail);
    engine.current = started;
    if (!started) return fail();
    loadLogo(logo)
      .then((data) => {
        started.setLogo(data);
        if (!isOver) setStill(false);
      })
      .catch(fail);
    return () => {
      isOver = true;
      started.dispose();
    };
  }, [logo]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the engine reads them through `live`
  useEffect(() => engine.current?.invalidate(), [settings, loop, speed, time]);

  const side = settings.tileSize * settings.logoScale * settings.finalScale;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the replay is a toy, not a control
    <div
      {...Object.fromEntries(entries.filter((entry) => !isSetting(entry)))}
      ref={wrap}
      role="img"
      aria-label={label}
      onClick={(event) => {
        engine.current?.replay();
        onClick?.(event);
      }}
      style={{ backgroundColor: settings.background, ...style }}
      className={cn(
        'relative flex items-center justify-center overflow-hidden select-none',
        onClick && 'cursor-pointer',
        className,
      )}
    >
      {isStill && (
        <div
          data-still
          style={{ width: side, height: side, backgroundColor: settings.logoColor, mask: maskOf(logo) }}
          className="max-h-2/5 max-w-2/5"
        />
      )}
    </div>
  );
}
