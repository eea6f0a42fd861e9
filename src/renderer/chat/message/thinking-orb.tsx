import { useEffect, useRef } from 'react';
import { prefersStillness, stepInView } from '../../lib/slow-clock';
import type { OrbState } from '../timeline/timeline';

/** From lit to dark, as "#rrggbb". */
export type OrbColors = readonly [string, string, string];

interface Props {
  state: OrbState;
  size?: number;
  colors: OrbColors;
  'aria-label': string;
}

interface Dot {
  latitude: number;
  longitude: number;
}

const DOT_COUNT = 320;
const TILT = 0.42;
/** Where the light comes from: up, left, and out of the screen. */
const LIGHT = [-0.48, -0.62, 0.62] as const;
const TURNS_PER_SECOND = 0.11;

/** Evenly spread over a sphere. */
const DOTS: Dot[] = Array.from({ length: DOT_COUNT }, (_, index) => ({
  latitude: Math.asin(1 - (2 * (index + 0.5)) / DOT_COUNT),
  longitude: index * Math.PI * (3 - Math.sqrt(5)),
}));

/** Between each two of the colours. */
const SHADES = 6;

const channels = (hex: string) => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16));

/** From lit to dark, in steps too small to see. */
function shadesOf(colors: OrbColors): number[][] {
  const known = colors.map(channels);
  return Array.from({ length: 2 * SHADES + 1 }, (_, step) => {
    const from = Math.min(1, Math.floor(step / SHADES));
    const part = step / SHADES - from;
    return known[from]!.map((value, i) => value + part * (known[from + 1]![i]! - value));
  });
}

/** How far a dot has turned, how far it stands out and how brightly it is lit, by what the agent is doing. */
function motion(state: OrbState, { latitude, longitude }: Dot, seconds: number) {
  const turn = 2 * Math.PI * TURNS_PER_SECOND * seconds;
  switch (state) {
    case 'searching':
      return { turn: 1.6 * turn, reach: 1, glow: 0.5 * Math.max(0, Math.cos(longitude - 3 * seconds)) ** 6 };
    case 'shaping':
      return { turn, reach: 0.94 + 0.06 * Math.sin(5 * latitude + 2.4 * seconds), glow: 0 };
    case 'solving':
      return { turn: turn + (Math.sin(6 * latitude) > 0 ? 0.3 : -0.3) * Math.sin(1.5 * seconds), reach: 1, glow: 0 };
    case 'composing':
      return { turn, reach: 1, glow: 0.5 * Math.max(0, Math.sin(3 * latitude + 3.2 * seconds)) ** 4 };
    default:
      return { turn, reach: 0.97 + 0.03 * Math.sin(1.6 * seconds), glow: 0 };
  }
}

/** A round dot with a soft edge. Setting its few pixels costs a fraction of having the canvas fill a path. */
function plot({ data, width }: ImageData, x: number, y: number, radius: number, color: number[], opacity: number) {
  for (let row = Math.max(0, Math.floor(y - radius)); row < Math.min(width, y + radius); row++) {
    for (let column = Math.max(0, Math.floor(x - radius)); column < Math.min(width, x + radius); column++) {
      const distance = Math.sqrt((column + 0.5 - x) ** 2 + (row + 0.5 - y) ** 2);
      const alpha = 255 * opacity * Math.min(1, radius + 0.5 - distance);
      const at = 4 * (row * width + column);
      if (alpha <= data[at + 3]!) continue;
      data[at] = color[0]!;
      data[at + 1] = color[1]!;
      data[at + 2] = color[2]!;
      data[at + 3] = alpha;
    }
  }
}

function draw(picture: ImageData, state: OrbState, shades: number[][], seconds: number) {
  picture.data.fill(0);
  const middle = picture.width / 2;
  const unit = picture.width / 64;
  const radius = middle - 2 * unit;
  for (const dot of DOTS) {
    const { turn, reach, glow } = motion(state, dot, seconds);
    const x = Math.cos(dot.latitude) * Math.sin(dot.longitude + turn);
    const flatZ = Math.cos(dot.latitude) * Math.cos(dot.longitude + turn);
    const y = Math.sin(dot.latitude) * Math.cos(TILT) - flatZ * Math.sin(TILT);
    const z = Math.sin(dot.latitude) * Math.sin(TILT) + flatZ * Math.cos(TILT);
    if (z < -0.15) continue;
    const light = x * LIGHT[0] + y * LIGHT[1] + z * LIGHT[2] + glow;
    const shade = Math.round((0.9 - light) * SHADES * 1.6);
    const color = shades[Math.max(0, Math.min(shades.length - 1, shade))]!;
    const out = reach * radius;
    plot(picture, middle + x * out, middle + y * out, unit * (0.75 + 0.75 * z), color, Math.min(1, 0.35 + z));
  }
}

/** A ball of dots that turns while an agent works, in a way that tells what it is doing. */
export function ThinkingOrb({ state, size = 64, colors, 'aria-label': label }: Props) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const surface = useRef<OffscreenCanvasRenderingContext2D>(null);

  useEffect(() => {
    const current = canvas.current!;
    // An offscreen canvas sends its pictures straight to the screen: the page needs no frame of its own for them.
    surface.current ??= current.transferControlToOffscreen?.().getContext('2d');
    const context = surface.current;
    if (!context) return;
    const pixels = Math.round(size * devicePixelRatio);
    Object.assign(context.canvas, { width: pixels, height: pixels });
    const picture = new ImageData(pixels, pixels);
    const shades = shadesOf(colors);
    const step = (now: number) => {
      draw(picture, state, shades, now / 1000);
      context.putImageData(picture, 0, 0);
    };
    step(performance.now());
    if (!prefersStillness()) return stepInView(current, step);
  }, [state, size, colors]);

  return (
    <canvas ref={canvas} role="img" aria-label={label} className="shrink-0" style={{ width: size, height: size }} />
  );
}
