/*
 * Draws stems, leaves, pods and poppies as canvas paths in the colours of a palette. Stems are
 * stroked in canvas coordinates, while the other parts are drawn at the origin and placed and
 * turned by inFrame. Leaves and pods cut their lines out of what is already painted, which changes
 * the context's blending; the restore in inFrame brings it back, so they have to be drawn through
 * it.
 */
import { clamp, easeOutCubic, lerp, smoothstep } from '../../lib/curves';
import { distance, mulberry32, type Point, pathLength, TAU } from './geometry';

/**
 * `stem` also colours leaves, pods and the bead in a poppy's middle; `type` is for the letters.
 */
export interface Palette {
  flower: string;
  stem: string;
  flowerLine: string;
  type: string;
  core: string;
}

export const EMBER: Palette = {
  flower: '#D9603A',
  stem: '#A8A08A',
  flowerLine: '#FFD0B8',
  type: '#F4EFE6',
  core: '#0E0B0A',
};
export const LINEN: Palette = {
  flower: '#D9472B',
  stem: '#5E6B4E',
  flowerLine: '#FFD3C2',
  type: '#1E1B18',
  core: '#1E1B18',
};

type Pen = CanvasRenderingContext2D;

/** Draws with the origin at the point and the x axis along the angle, and leaves the context as it was. */
export function inFrame(ctx: Pen, x: number, y: number, angle: number, draw: () => void): void {
  // Saving covers styles and blending as well as the transform, so `draw` may change them freely.
  ctx.save();
  ctx.translate(x, y);
  ctx.rotate(angle);
  ctx.lineCap = 'round';
  draw();
  ctx.restore();
}

function fillEllipse(ctx: Pen, x: number, y: number, rx: number, ry: number): void {
  ctx.beginPath();
  ctx.ellipse(x, y, rx, ry, 0, 0, TAU);
  ctx.fill();
}

/** Fills an ellipse whose radius varies by the angle. */
function fillWavy(ctx: Pen, steps: number, y: number, rx: number, ry: number, wave: (angle: number) => number): void {
  ctx.beginPath();
  // Runs one step past the last, back to the first angle, which closes the outline. On a fresh
  // path the first lineTo acts as a moveTo.
  for (let step = 0; step <= steps; step++) {
    const angle = (TAU * step) / steps;
    const factor = wave(angle);
    ctx.lineTo(Math.cos(angle) * rx * factor, y + Math.sin(angle) * ry * factor);
  }
  ctx.fill();
}

/** The path takes away what lies under it, so that the page shows through. */
function erase(ctx: Pen, width: number): void {
  ctx.globalCompositeOperation = 'destination-out';
  // Never thinner than 0.7 pixels, so that the cut still shows on small parts.
  ctx.lineWidth = Math.max(0.7, width);
  ctx.stroke();
}

/** Strokes the first `frac` of the line's length. */
export function strokeStem(ctx: Pen, pts: readonly Point[], frac: number, width: number, palette: Palette): void {
  if (frac <= 0 || pts.length < 2) return;
  // The pixels still to draw. With three segments of 10 and a fraction of 0.5 it starts at 15: the
  // first segment is drawn whole, the second half way, and the loop ends.
  let left = frac * pathLength(pts);
  ctx.beginPath();
  ctx.moveTo(pts[0]!.x, pts[0]!.y);
  for (let index = 1; index < pts.length && left > 0.01; index++) {
    const from = pts[index - 1]!;
    const to = pts[index]!;
    const length = distance(from, to);
    // Two equal points have length 0 and take the first case, so nothing is divided by zero.
    const part = left >= length ? 1 : left / length;
    ctx.lineTo(lerp(from.x, to.x, part), lerp(from.y, to.y, part));
    left -= length;
  }
  ctx.strokeStyle = palette.stem;
  ctx.lineWidth = width;
  ctx.lineCap = 'round';
  ctx.lineJoin = 'round';
  ctx.stroke();
}

/**
 * A sawtooth from 0 to 1 with 5.5 teeth per unit, each rising over 70% of its width and falling
 * over the rest. At 0.1, `t` is 0.55 and the result about 0.79.
 */
function tooth(at: number): number {
  const t = (5.5 * at) % 1;
  return t < 0.7 ? t / 0.7 : 1 - (t - 0.7) / 0.3;
}

/** Where the slightly bent midrib of a leaf of length 1 is. */
const along = (u: number) => u + 0.09 * u * u;

const leafEdge = (side: number, offset: number): Point[] =>
  Array.from({ length: 31 }, (_, index) => {
    const u = (0.95 * index) / 30;
    // The sine makes the leaf widest at about 42% of its length. The 0.28 keeps the notches
    // between teeth from cutting in to the midrib.
    return { x: along(u), y: side * 0.3 * Math.sin(Math.PI * u ** 0.8) * (0.28 + 0.72 * tooth((u + offset) % 1)) };
  });

/** The teeth of the two edges are out of step. */
const LEAF_OUTLINE = [...leafEdge(1, 0), ...leafEdge(-1, 0.09).reverse()];

/** From the origin along the x axis, as are pods. */
export function drawLeaf(ctx: Pen, size: number, palette: Palette): void {
  ctx.beginPath();
  for (const point of LEAF_OUTLINE) ctx.lineTo(point.x * size, point.y * size);
  ctx.fillStyle = palette.stem;
  ctx.fill();
  // A new path, so that the erasing stroke cuts the midrib and not the outline as well.
  ctx.beginPath();
  ctx.moveTo(along(0.05) * size, 0);
  ctx.lineTo(along(0.85) * size, 0);
  erase(ctx, 0.022 * size);
}

export function drawPod(ctx: Pen, size: number, palette: Palette): void {
  ctx.fillStyle = palette.stem;
  ctx.strokeStyle = palette.stem;
  // The body starts at the origin, where the stem ends, and reaches 1.1 sizes along the axis; the
  // cap with its fan of spikes sits on that far end.
  fillEllipse(ctx, 0.55 * size, 0, 0.55 * size, 0.44 * size);
  fillEllipse(ctx, 1.12 * size, 0, 0.1 * size, 0.36 * size);
  ctx.beginPath();
  for (const spike of [-0.5, -0.25, 0, 0.25, 0.5]) {
    ctx.moveTo(1.06 * size, 0);
    ctx.lineTo((1.06 + 0.18 * Math.cos(spike)) * size, 0.18 * size * Math.sin(spike));
  }
  ctx.lineWidth = Math.max(0.7, 0.03 * size);
  ctx.stroke();
  ctx.beginPath();
  for (const groove of [-1, 0, 1]) {
    ctx.moveTo(0.12 * size, 0.17 * size * groove);
    ctx.quadraticCurveTo(0.55 * size, 0.24 * size * groove, size, 0.12 * size * groove);
  }
  erase(ctx, 0.045 * size);
}

/** In units of the poppy's radius. */
const PETALS = [
  { cx: -0.42, cy: -0.24, rx: 0.6, ry: 0.56, tilt: -0.4 },
  { cx: 0.44, cy: -0.22, rx: 0.6, ry: 0.56, tilt: 0.4 },
  { cx: -0.38, cy: 0.24, rx: 0.6, ry: 0.5, tilt: 0.3 },
  { cx: 0.4, cy: 0.26, rx: 0.6, ry: 0.5, tilt: -0.3 },
];
/**
 * How far each vein turns from the petal's direction, in radians, and its share of the line width.
 */
const VEINS = [
  { turn: -0.32, weight: 1 },
  { turn: 0.05, weight: 0.9 },
  { turn: 0.36, weight: 0.75 },
];
const PETAL_STEP_MS = 85;
/**
 * Four petals at 85 ms plus 80 make 420 ms, by which time the last petal has been opening for 165
 * ms. With the centre's 520 a poppy takes 940 ms.
 */
const CENTRE_DELAY_MS = PETALS.length * PETAL_STEP_MS + 80;
const CENTRE_MS = 520;
/** From a poppy's delay until it is whole. */
export const OPENING_MS = CENTRE_DELAY_MS + CENTRE_MS;

/**
 * Takes seconds. It shoots past 1 and swings back, but never goes above 1.2.
 */
const petalScale = (age: number) => (age <= 0 ? 0 : Math.min(1.2, 1 - Math.exp(-8 * age) * Math.cos(14 * age)));

function drawVeins(ctx: Pen, { cx, cy, rx }: (typeof PETALS)[number], radius: number, progress: number): void {
  const reach = (Math.hypot(cx, cy) + 0.6 * rx) * radius;
  const start = 0.32 * reach;
  // The veins grow outwards from a fixed start near the centre as progress goes from 0 to 1.
  const end = lerp(start, reach, progress);
  const middle = (start + end) / 2;
  for (const { turn, weight } of VEINS) {
    const angle = Math.atan2(cy, cx) + turn;
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
    ctx.beginPath();
    ctx.moveTo(start * cos, start * sin);
    // The control point lies 0.03 radians off the line, which gives the vein a slight curve.
    ctx.quadraticCurveTo(middle * Math.cos(angle + 0.03), middle * Math.sin(angle + 0.03), end * cos, end * sin);
    ctx.lineWidth = 0.032 * radius * weight;
    ctx.stroke();
  }
}

function drawCentre(ctx: Pen, radius: number, grown: number, phases: [number, number], palette: Palette): void {
  const core = 0.24 * radius * grown;
  ctx.fillStyle = palette.core;
  fillWavy(ctx, 24, -0.02 * radius, core, 0.86 * core, (angle) => 1 + 0.04 * Math.sin(7 * angle + phases[0]));
  // The ring of dots fills one by one: the first shows at 1/13 grown, the eleventh at 11/13.
  // Poppies with a radius under 9 pixels have none.
  for (let dot = 0; radius >= 9 && dot < 11 && grown >= (dot + 1) / 13; dot++) {
    const angle = (TAU * dot) / 11 + phases[1];
    fillEllipse(ctx, 0.33 * radius * Math.cos(angle), 0.33 * radius * Math.sin(angle), 0.045 * radius, 0.045 * radius);
  }
  if (grown <= 0.65) return;
  // The bead swells over the last 35% of the centre's growth.
  const bead = radius * clamp((grown - 0.65) / 0.35);
  ctx.fillStyle = palette.stem;
  fillEllipse(ctx, 0, -0.02 * radius, 0.085 * bead, 0.075 * bead);
}

/** Around the origin. Its petals spring open one after the other; then come the veins and the centre. */
export function drawPoppy(ctx: Pen, radius: number, ageMs: number, seed: number, palette: Palette): void {
  // Seeded anew at each call, so a poppy keeps the same crinkles from frame to frame.
  const random = mulberry32(seed);
  const phases: [number, number] = [TAU * random(), TAU * random()];
  // Each petal starts 85 ms after the one before: at an age of 200 ms the third has been opening
  // for 30 ms and the fourth hasn't begun.
  const scales = PETALS.map((_, index) => petalScale((ageMs - PETAL_STEP_MS * index) / 1000));
  ctx.fillStyle = palette.flower;
  for (const [index, { cx, cy, rx, ry, tilt }] of PETALS.entries()) {
    const scale = scales[index]!;
    if (scale <= 0.01) continue;
    // A petal unwinds by up to half a radian as it opens, neighbours in opposite directions, and
    // sits straight once its scale reaches 1.
    const twist = (1 - Math.min(1, scale)) * (index % 2 ? 0.5 : -0.5);
    // The angle is multiplied by whole numbers, so the edge meets itself after a full turn without
    // a step.
    const crinkle = (angle: number) =>
      1 +
      0.045 * Math.sin(5 * angle + phases[0] + index) +
      0.03 * Math.sin(9 * angle + phases[1]) +
      0.012 * Math.sin(15 * angle + 2 * index);
    inFrame(ctx, cx * radius, cy * radius, tilt + twist, () =>
      fillWavy(ctx, 34, 0, rx * radius * scale, ry * radius * scale, crinkle),
    );
  }
  ctx.strokeStyle = palette.flowerLine;
  // A second pass, so that no petal covers the veins of an earlier one.
  for (const [index, petal] of PETALS.entries()) {
    const scale = scales[index]!;
    // Veins begin once a petal is 40% open and are full at a scale of 1. Poppies under 10 pixels
    // in radius go without.
    if (radius >= 10 && scale > 0.4) drawVeins(ctx, petal, radius, smoothstep((scale - 0.4) / 0.6));
  }
  const progress = (ageMs - CENTRE_DELAY_MS) / CENTRE_MS;
  if (progress > 0) drawCentre(ctx, radius, easeOutCubic(progress), phases, palette);
}
