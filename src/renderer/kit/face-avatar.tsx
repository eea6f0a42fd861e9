import { memo } from 'react';
import { faceArt } from './seeded-art';

/** A small face that belongs to its seed. */
export const FaceAvatar = memo(function FaceAvatar({
  seed,
  size,
  title,
}: {
  seed: string;
  size: number;
  title?: string;
}) {
  const { background, body, ink, tx, ty, rotate, corner, spread, mouth, x, y } = faceArt(seed);
  return (
    <svg width={size} height={size} viewBox="0 0 36 36" role="img" aria-label={title} aria-hidden={!title}>
      <rect width="36" height="36" fill={background} />
      <rect
        x="4"
        y="6"
        width="28"
        height="30"
        rx={corner}
        fill={body}
        transform={`translate(${tx} ${ty + 4}) rotate(${rotate} 18 22)`}
      />
      <g transform={`rotate(${0.4 * rotate} ${x} ${y})`} fill={ink} stroke={ink} strokeLinecap="round">
        <circle cx={x - spread} cy={y} r="1.35" stroke="none" />
        <circle cx={x + spread} cy={y} r="1.35" stroke="none" />
        {mouth === 0 && <path d={`M${x - 2.6} ${y + 4}h5.2`} fill="none" strokeWidth="1.2" />}
        {mouth === 1 && <path d={`M${x - 3} ${y + 3.4}q3 3 6 0`} fill="none" strokeWidth="1.2" />}
        {mouth === 2 && <path d={`M${x - 2.6} ${y + 3.6}q2.6 3.4 5.2 0z`} stroke="none" />}
      </g>
    </svg>
  );
});
