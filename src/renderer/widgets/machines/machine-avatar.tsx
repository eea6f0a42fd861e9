/*
 * Draws a machine as a small SVG whose colours and details follow from its seed and whose device
 * follows from its operating system. MachineAvatar turns the seed into art through machineArt,
 * defines the gradients, and passes references to them to Laptop, Monitor or Server. Those draw
 * only shapes, in the units of the shared 64 by 64 view box, so size scales the whole picture. The
 * status sets the light in the corner and fades the device when the machine is offline.
 */
import { memo, useId } from 'react';
import { hash } from '../../kit/seeded-art';
import { cn } from '../../lib/cn';
import type { MachineStatus } from './machine-ui';

/**
 * Each row gives the start, middle and end of the screen's gradient; the last colour is also the
 * accent. machineArt picks a row with % 8, so the number of rows and that divisor must change
 * together.
 */
const SCREENS = [
  ['#6366F1', '#A855F7', '#F472B6'],
  ['#0EA5E9', '#22D3EE', '#A7F3D0'],
  ['#F97316', '#FB7185', '#FDE68A'],
  ['#10B981', '#14B8A6', '#93C5FD'],
  ['#8B5CF6', '#3B82F6', '#22D3EE'],
  ['#E11D48', '#F59E0B', '#FDE047'],
  ['#2563EB', '#7C3AED', '#F0ABFC'],
  ['#059669', '#84CC16', '#FEF08A'],
] as const;

const LED: Record<MachineStatus, string> = { online: '#22C55E', busy: '#F59E0B', offline: '#9CA3AF' };
const CASING = '#1F2937';
const GREY = '#4B5563';
const INK = '#0F172A';

/** What a seed decides about the picture of its machine. */
function machineArt(seed: string) {
  // An empty seed is replaced by a fixed word, so such machines share one look.
  const h = hash(seed || 'machine');
  // Different bits of one hash drive each trait. The tilt is 14 to 23 degrees either way, and each
  // unit has 1 to 4 lit lights. For h = 1234 that is row 2, a tilt of -16 and the lights 3, 3, 4.
  return {
    colors: SCREENS[h % 8]!,
    tilt: (14 + ((h >>> 9) % 10)) * ((h >>> 5) & 1 ? 1 : -1),
    /** For each unit of a rack server, from the top. */
    litLeds: [0, 1, 2].map((unit) => ((h >>> (3 * unit)) % 4) + 1),
  };
}

/**
 * Screen and body are url(#…) references, so these drawings work only beside the gradients that
 * MachineAvatar defines.
 */
interface Device {
  /** The fills of screen and body. */
  screen: string;
  body: string;
  accent: string;
}

/**
 * The offsets of the bar, dots and text lines are fixed, and only widths follow w. The last line
 * ends 9.7 below y, so h has to be larger than that; the callers pass 12 and 13.
 */
function ScreenWindow({ x, y, w, h, accent }: { x: number; y: number; w: number; h: number; accent: string }) {
  return (
    <>
      <rect x={x} y={y} width={w} height={h} rx={1.6} fill="#fff" opacity={0.88} />
      <rect x={x} y={y} width={w} height={2.6} rx={1.2} fill={INK} opacity={0.14} />
      {['#EF4444', '#F59E0B', '#22C55E'].map((color, i) => (
        <circle key={color} cx={x + 1.6 * (i + 1)} cy={y + 1.3} r={0.55} fill={color} />
      ))}
      <rect x={x + 1.6} y={y + 4.2} width={0.55 * w} height={1.1} rx={0.55} fill={accent} opacity={0.9} />
      <rect x={x + 1.6} y={y + 6.4} width={0.72 * w} height={1.1} rx={0.55} fill={INK} opacity={0.22} />
      <rect x={x + 1.6} y={y + 8.6} width={0.4 * w} height={1.1} rx={0.55} fill={INK} opacity={0.22} />
    </>
  );
}

function Laptop({ screen, body, accent }: Device) {
  return (
    <>
      <rect x={13} y={16} width={38} height={26} rx={3} fill={CASING} />
      <rect x={15} y={18} width={34} height={22} rx={1.6} fill={screen} />
      <ScreenWindow x={21} y={23} w={18} h={12} accent={accent} />
      <path d="M8 44H56L52.8 48.2Q51.9 49.4 50.4 49.4H13.6Q12.1 49.4 11.2 48.2Z" fill={body} />
      <rect x={27} y={44} width={10} height={1.6} rx={0.8} fill="#6B7280" opacity={0.6} />
    </>
  );
}

/**
 * The grey strip is drawn after the screen and covers the lower edge of the casing, which makes
 * the monitor's chin.
 */
function Monitor({ screen, body, accent }: Device) {
  return (
    <>
      <rect x={10} y={13} width={44} height={30} rx={3} fill={CASING} />
      <rect x={12} y={15} width={40} height={24} rx={1.6} fill={screen} />
      <ScreenWindow x={19} y={20} w={20} h={13} accent={accent} />
      <rect x={10} y={39.5} width={44} height={3.5} rx={1.2} fill="#374151" />
      <path d="M28 43H36L37.6 49H26.4Z" fill={body} />
      <rect x={21} y={49} width={22} height={2.6} rx={1.3} fill={body} />
    </>
  );
}

/**
 * Draws one rack unit for each entry of litLeds; the entry says how many of its four lights are
 * on, counted from the left.
 */
function Server({ screen, body, accent, litLeds }: Device & { litLeds: readonly number[] }) {
  return (
    <>
      {litLeds.map((lit, unit) => {
        // Units start at 17, 28 and 39 and are 9 high, so the third ends at 48, just above the
        // shadow at 49.5. A fourth would run over it.
        const y = 17 + 11 * unit;
        return (
          <g key={y}>
            <rect x={12} y={y} width={40} height={9} rx={2.2} fill={CASING} />
            <rect x={12} y={y} width={40} height={9} rx={2.2} fill={body} opacity={0.08} />
            <rect x={15} y={y + 2.5} width={14} height={4} rx={1.2} fill={screen} />
            {[0, 1, 2, 3].map((led) => (
              <circle key={led} cx={34 + 3.4 * led} cy={y + 4.5} r={0.95} fill={led < lit ? accent : GREY} />
            ))}
            <rect x={47} y={y + 2.5} width={2} height={4} rx={0.6} fill={GREY} />
          </g>
        );
      })}
      <rect x={15} y={49.5} width={34} height={2} rx={1} fill={INK} opacity={0.18} />
    </>
  );
}

interface Props {
  /** The machine's id, so that it looks the same everywhere. */
  seed: string;
  os: string;
  status?: MachineStatus;
  size?: number;
  className?: string;
  title?: string;
}

/** A small picture of a machine, with a light that tells whether it is online. */
export const MachineAvatar = memo(function MachineAvatar({
  seed,
  os,
  status = 'online',
  size = 48,
  className,
  title,
}: Props) {
  // Gradient ids count for the whole page. Without a prefix for each avatar, all of them would
  // take their colours from the first one drawn.
  const id = useId();
  const { colors, tilt, litLeds } = machineArt(seed);
  const [a, b, c] = colors;
  // These names must match the ids in the defs below, or the shapes lose their fill.
  const device = { screen: `url(#${id}screen)`, body: `url(#${id}body)`, accent: c };
  // The filter covers only the group with the device. The status light lies outside it and keeps
  // its full colour.
  const offline = status === 'offline';
  // Beside a name the glow is too small to be seen moving, and would keep an idle window drawing.
  const pulses = status === 'online' && size >= 20;
  // The drawing itself is hidden from screen readers. With a title the wrapper becomes a labelled
  // image; without one the avatar is mere decoration beside text.
  return (
    <span
      className={cn('inline-block shrink-0', className)}
      style={{ width: size, height: size }}
      title={title}
      {...(title && { role: 'img', 'aria-label': title })}
    >
      <svg viewBox="0 0 64 64" width={size} height={size} className="block" aria-hidden>
        <defs>
          <linearGradient id={`${id}tile`} x1="0" y1="0" x2="1" y2="1">
            <stop stopColor={a} stopOpacity={0.22} />
            <stop offset={1} stopColor={c} stopOpacity={0.12} />
          </linearGradient>
          <linearGradient id={`${id}screen`} gradientTransform={`rotate(${tilt} 0.5 0.5)`}>
            <stop stopColor={a} />
            <stop offset={0.55} stopColor={b} />
            <stop offset={1} stopColor={c} />
          </linearGradient>
          <linearGradient id={`${id}body`} x1="0" y1="0" x2="0" y2="1">
            <stop stopColor="#E5E7EB" />
            <stop offset={1} stopColor="#9CA3AF" />
          </linearGradient>
          <radialGradient id={`${id}glow`}>
            <stop stopColor={LED[status]} stopOpacity={0.55} />
            <stop offset={1} stopColor={LED[status]} stopOpacity={0} />
          </radialGradient>
        </defs>
        <rect width={64} height={64} rx={16} fill={`url(#${id}tile)`} />
        <rect x={0.5} y={0.5} width={63} height={63} rx={15.5} fill="none" stroke={a} strokeOpacity={0.18} />
        <g style={offline ? { filter: 'grayscale(0.85)', opacity: 0.7 } : undefined}>
          {os === 'darwin' && <Laptop {...device} />}
          {os === 'win32' && <Monitor {...device} />}
          {os !== 'darwin' && os !== 'win32' && <Server {...device} litLeds={litLeds} />}
        </g>
        <circle cx={53} cy={11} r={7} fill={`url(#${id}glow)`} className={cn(pulses && 'animate-live')} />
        <circle cx={53} cy={11} r={3.2} fill={LED[status]} stroke="#fff" strokeOpacity={0.85} strokeWidth={1.2} />
      </svg>
    </span>
  );
});
