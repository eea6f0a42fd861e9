/*
 * Draws a small tile with two lines of text above four coloured bars, all scaled from one size.
 */
import { cn } from '../../lib/cn';

/**
 * In units of the 24 by 24 view box. The bars are 2.6 wide and start 4.6 apart, which leaves gaps
 * of 2. Each is drawn from `20.5 - height`, so they share a baseline: the last one runs from 8.5
 * to 20.5.
 */
const BARS = [
  { x: 3.6, height: 5.5, colour: '#34a853' },
  { x: 8.2, height: 7.5, colour: '#fbbc04' },
  { x: 12.8, height: 9.5, colour: '#ea4335' },
  { x: 17.4, height: 12, colour: '#4285f4' },
];

/** The mark of a team doc. */
export function DocGlyph({ size = 40, className }: { size?: number; className?: string }) {
  return (
    <span
      aria-hidden
      className={cn('inline-flex shrink-0 items-center justify-center border border-line bg-sunken', className)}
      style={{ width: size, height: size, borderRadius: size * 0.22 }}
    >
      <svg viewBox="0 0 24 24" width={size * 0.62} height={size * 0.62} aria-hidden>
        <rect x={3} y={3.5} width={14} height={2.2} rx={1.1} className="fill-muted" />
        <rect x={3} y={7.6} width={9} height={2.2} rx={1.1} className="fill-faint" />
        {BARS.map(({ x, height, colour }) => (
          <rect key={x} x={x} y={20.5 - height} width={2.6} height={height} rx={1.3} fill={colour} />
        ))}
      </svg>
    </span>
  );
}
