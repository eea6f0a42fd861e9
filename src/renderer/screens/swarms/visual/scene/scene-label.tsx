import { memo, useMemo } from 'react';
import { CanvasTexture } from 'three';
import { type Vec3, ZERO_VEC } from '../space';
import { noHit, useDisposed } from './scene-parts';

/** Sharp up to the closest zoom. */
const FONT_PX = 48;
const LINE_PX = 60;
const FONT = `500 ${FONT_PX}px "Inter Variable", system-ui, sans-serif`;
/** More would cover the chip behind. */
const MAX_LINES = 3;

function wrap(text: string, context: CanvasRenderingContext2D, maxPx: number): string[] {
  const lines: string[] = [];
  for (const word of text.split(/\s+/)) {
    const joined = `${lines.at(-1)} ${word}`;
    if (lines.length > 0 && context.measureText(joined).width <= maxPx) lines[lines.length - 1] = joined;
    else lines.push(word);
  }
  return lines.length > MAX_LINES ? [...lines.slice(0, MAX_LINES - 1), `${lines[MAX_LINES - 1]}…`] : lines;
}

/** White on black, as a mask: the material gives the colour, so another theme draws nothing anew. */
function textMask(text: string, maxPx: number): CanvasTexture<HTMLCanvasElement> {
  const canvas = document.createElement('canvas');
  // In memory: a canvas on the graphics card would have to be read back for the upload.
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.font = FONT;
  const lines = wrap(text, context, maxPx);
  const width = Math.min(maxPx, Math.max(...lines.map((line) => context.measureText(line).width)));
  canvas.width = Math.ceil(width) + 8;
  canvas.height = lines.length * LINE_PX;
  context.fillRect(0, 0, canvas.width, canvas.height);
  Object.assign(context, { font: FONT, fillStyle: '#fff', textAlign: 'center', textBaseline: 'middle' });
  for (const [row, line] of lines.entries()) context.fillText(line, canvas.width / 2, (row + 0.5) * LINE_PX, width);
  return new CanvasTexture(canvas);
}

interface Props {
  children: string;
  /** The font's size and the widest line, in world units. */
  size: number;
  maxWidth?: number;
  color: string;
  position?: Vec3;
  /** Where the text is as seen from its position. */
  side: 'above' | 'below' | 'right';
}

const GAP_BELOW = 0.02;

/** Text that always faces the camera. */
export const SceneLabel = memo(function SceneLabel(props: Props) {
  const { children: text, size, maxWidth = 4, color, position = ZERO_VEC, side } = props;
  const unit = size / FONT_PX;
  const mask = useDisposed(useMemo(() => textMask(text, maxWidth / unit), [text, maxWidth, unit]));
  const [width, height] = [mask.image.width * unit, mask.image.height * unit];
  const centers = { above: [0.5, 0], below: [0.5, 1 + GAP_BELOW / height], right: [0, 0.5] } as const;
  return (
    <sprite position={position} scale={[width, height, 1]} center={centers[side]} renderOrder={1} raycast={noHit}>
      <spriteMaterial alphaMap={mask} color={color} depthWrite={false} />
    </sprite>
  );
});
