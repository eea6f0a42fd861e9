import { memo } from 'react';
import { faceArt } from './seeded-art';

/** Writes the points of a path, given from the place (x, y) on and turned about it. */
function pointsAround(x: number, y: number, degrees: number): (dx: number, dy: number) => string {
  const [sin, cos] = [Math.sin((degrees * Math.PI) / 180), Math.cos((degrees * Math.PI) / 180)];
  return (dx, dy) => `${(x + dx * cos - dy * sin).toFixed(2)} ${(y + dx * sin + dy * cos).toFixed(2)}`;
}

type Art = ReturnType<typeof faceArt>;

/** A rounded box of 28 by 30. */
function bodyPath({ tx, ty, rotate, corner }: Art): string {
  const at = pointsAround(18 + tx, 26 + ty, rotate);
  const r = Math.min(corner, 14);
  const arc = `A${r} ${r} 0 0 1 `;
  return `M${at(14 - r, -16)}${arc}${at(14, r - 16)}L${at(14, 14 - r)}${arc}${at(14 - r, 14)}L${at(r - 14, 14)}${arc}${at(-14, 14 - r)}L${at(-14, r - 16)}${arc}${at(r - 14, -16)}Z`;
}

/** Eyes and mouth, to be filled and outlined. */
function featuresPath({ x, y, rotate, spread, mouth }: Art): string {
  const at = pointsAround(x, y, 0.4 * rotate);
  const half = 'A.75 .75 0 0 0 ';
  const eye = (dx: number) => `M${at(dx - 0.75, 0)}${half}${at(dx + 0.75, 0)}${half}${at(dx - 0.75, 0)}Z`;
  const eyes = eye(-spread) + eye(spread);
  if (mouth === 0) return `${eyes}M${at(-2.6, 4)}L${at(2.6, 4)}`;
  // There and back, so that nothing is filled.
  if (mouth === 1) return `${eyes}M${at(-3, 3.4)}Q${at(0, 6.4)} ${at(3, 3.4)}Q${at(0, 6.4)} ${at(-3, 3.4)}`;
  return `${eyes}M${at(-1.6, 4.2)}Q${at(0, 5.2)} ${at(1.6, 4.2)}Z`;
}

/**
 * A small round face that belongs to its seed. Lists show hundreds, so it is two plain paths: each further element,
 * transform or clip costs time in every frame.
 */
export const FaceAvatar = memo(function FaceAvatar({ seed, size }: { seed: string; size: number }) {
  const art = faceArt(seed);
  const { background, body, ink } = art;
  return (
    <svg width={size} height={size} viewBox="0 0 36 36" aria-hidden className="rounded-full" style={{ background }}>
      <path d={bodyPath(art)} fill={body} />
      <path
        d={featuresPath(art)}
        fill={ink}
        stroke={ink}
        strokeWidth="1.2"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  );
});
