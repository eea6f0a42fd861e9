import { memo } from 'react';
import { tileArt } from './seeded-art';

interface Props {
  seed: string;
  label?: string;
  size: number;
  radius?: number;
}

/** A patterned square with an initial that belongs to its seed. */
export const PatternTile = memo(function PatternTile({ seed, label, size, radius = 10 }: Props) {
  const { background, circle, square, accent, letter, cx, cy, turn, variant } = tileArt(seed, label);
  return (
    <span
      aria-hidden
      className="relative inline-flex shrink-0 items-center justify-center overflow-hidden"
      style={{ width: size, height: size, borderRadius: radius }}
    >
      <svg viewBox="0 0 36 36" className="absolute inset-0 size-full" aria-hidden>
        <rect width="36" height="36" fill={background} />
        <circle cx={cx} cy={cy} r={variant === 0 ? 14 : 10} fill={circle} />
        <rect x="16" y="16" width="26" height="26" fill={square} opacity="0.95" transform={`rotate(${turn} 29 29)`} />
        {variant === 0 && <circle cx="30" cy="6" r="5" fill={accent} />}
        {variant === 1 && <path d="M0 36 14 18l8 18z" fill={accent} />}
        {variant === 2 && (
          <rect x="-4" y="24" width="22" height="6" rx="3" fill={accent} transform="rotate(-20 7 27)" />
        )}
      </svg>
      {/* Drawn, not written: it is no part of the words of a button that holds the tile. */}
      <span
        data-letter={letter}
        className="relative font-semibold text-white before:content-[attr(data-letter)]"
        style={{ fontSize: Math.round(0.42 * size), lineHeight: 1, textShadow: '0 1px 6px rgb(0 0 0 / 0.45)' }}
      />
    </span>
  );
});
