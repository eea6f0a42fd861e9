/*
 * Paints a grown garden onto a 2D canvas for a given time, and tilts its letters towards the
 * pointer. Each pass packs its arguments into one frame, then paints the back plants, the word and
 * the front plants in that order, since later paint covers earlier. Plant points are stored in
 * multiples of the font size; screenPoint turns them into pixels and adds lean, sway and shiver.
 * Drawing only reads the garden: what changes between frames is the lean, which updateLean writes
 * into the letters.
 */
import { clamp, easeOutCubic, smoothstep } from '../../lib/curves';
import { type Bloom, FONT_STACK, type Garden, type Letter, type Stem } from './garden';
import { type Point, spring } from './geometry';
import { drawLeaf, drawPod, drawPoppy, inFrame, OPENING_MS, type Palette, strokeStem } from './shapes';

/** The lines shiver like a drawn film's, with a new offset this often. */
export const BOIL_MS = 120;
/** By then everything has long grown. */
const FINISHED_MS = 1e8;

interface Frame {
  ctx: CanvasRenderingContext2D;
  garden: Garden;
  palette: Palette;
  time: number;
  /** Nothing wobbles, sways or shivers. */
  isStill: boolean;
}

/**
 * Scatters a number into 0 up to 1 by keeping the fraction of a large multiple of its sine. The
 * same input gives the same result, so the shiver needs no stored offsets.
 */
function hash(n: number): number {
  const x = Math.sin(127.1 * n + 311.7) * 43758.5453;
  return x - Math.floor(x);
}

/** When the last plant is whole. */
export const grownAt = ({ stems, blooms }: Garden): number =>
  Math.max(...stems.map(({ delay, dur }) => delay + dur), ...blooms.map(({ delay }) => delay)) + OPENING_MS;

/** Where a plant's point is now: the higher it stands, the more it moves. */
function screenPoint({ garden: { size }, time, isStill }: Frame, letter: Letter, point: Point, offset: Point): Point {
  // Up is negative y, hence the minus. Points on or below the baseline get 0 and stay rooted. A
  // point one font size up has height 1 and bend 1, so a full leanX shifts it by 0.1 of the font
  // size.
  const height = clamp(-point.y, 0, 2.5);
  const bend = 0.5 * height * height + 0.5 * height;
  let x = point.x + letter.leanX * 0.1 * bend;
  let y = point.y + letter.leanY * 0.05 * bend;
  if (!isStill) {
    // A swing that dies away after the letter's birth, with odd and even letters going opposite
    // ways. At 2.5 seconds its factor is about 0.0003, so stopping there makes no visible jump.
    const age = (time - letter.birth) / 1000;
    if (age > 0 && age < 2.5) {
      const wobble = height * Math.exp(-3.2 * age) * (letter.index % 2 ? -1 : 1);
      x += 0.07 * wobble * Math.sin(11 * age);
      y += 0.035 * wobble * Math.sin(11 * age + 1.2);
    }
    // The letter's x is part of the phase, so neighbours don't sway in unison.
    x += 0.012 * height * Math.sin(time / 1500 + 0.004 * letter.x + 1.1 * height);
    y += 0.004 * height * Math.cos(time / 1800 + 0.003 * letter.x);
  }
  return { x: letter.x + x * size + offset.x, y: letter.baseY + y * size + offset.y };
}

function boil({ garden, time, isStill }: Frame, id: number): Point {
  // Rounding down holds one offset for a whole step: times 0 to 119 share step 0. The offset is at
  // most 2 pixels each way at a font size of 200, and 0.8 below a size of 80.
  const step = Math.floor(time / BOIL_MS);
  const most = isStill ? 0 : Math.max(0.8, 0.01 * garden.size);
  return { x: (2 * hash(7.13 * id + 3.7 * step) - 1) * most, y: (2 * hash(3.71 * id + 8.3 * step) - 1) * most };
}

/** Draws a leaf or a pod as far as it has opened. */
function drawPart(frame: Frame, draw: typeof drawLeaf, at: Point, angle: number, size: number, delay: number): void {
  const { ctx, palette, time } = frame;
  const scale = clamp(spring((time - delay) / 1000));
  if (scale > 0.02) inFrame(ctx, at.x, at.y, angle, () => draw(ctx, size * scale, palette));
}

function drawStem(frame: Frame, stem: Stem): void {
  const { ctx, garden, palette, time } = frame;
  const letter = garden.letters[stem.letter]!;
  // One offset serves the stem and its leaves, so they shiver together and the leaves stay
  // attached.
  const offset = boil(frame, stem.id);
  const pts = stem.pts.map((point) => screenPoint(frame, letter, point, offset));
  strokeStem(ctx, pts, easeOutCubic((time - stem.delay) / stem.dur), stem.width * garden.size, palette);
  for (const { base, angle, len, delay } of stem.leaves) {
    const at = screenPoint(frame, letter, base, offset);
    drawPart(frame, drawLeaf, at, angle, len * garden.size, delay);
  }
}

function drawBloom(frame: Frame, bloom: Bloom): void {
  const { ctx, garden, palette, time } = frame;
  const { kind, rot, delay, seed } = bloom;
  if (time < delay) return;
  const letter = garden.letters[bloom.letter]!;
  // A bloom is itself a point, so it bends like the stem it sits on, but its own id gives it a
  // shiver of its own.
  const at = screenPoint(frame, letter, bloom, boil(frame, bloom.id));
  const size = bloom.size * garden.size;
  // Leaves and pods open by being scaled up; a poppy gets its age instead and times its own
  // petals.
  if (kind !== 'poppy') drawPart(frame, kind === 'pod' ? drawPod : drawLeaf, at, rot, size, delay);
  else inFrame(ctx, at.x, at.y, rot + 0.22 * letter.leanX, () => drawPoppy(ctx, size, time - delay, seed, palette));
}

function drawWord({ ctx, garden, palette, time }: Frame): void {
  ctx.font = `600 ${garden.size}px ${FONT_STACK}`;
  ctx.textAlign = 'center';
  ctx.fillStyle = palette.type;
  for (const { ch, x, baseY, birth } of garden.letters) {
    const shown = easeOutCubic((time - birth) / 260);
    ctx.globalAlpha = shown;
    // A letter rises into place as it fades in: at half opacity and a font size of 200 it is still
    // 12 pixels low.
    if (shown > 0) ctx.fillText(ch, x, baseY + (1 - shown) * 0.12 * garden.size);
  }
  // The front plants are painted next with the same context and would otherwise take the last
  // letter's opacity.
  ctx.globalAlpha = 1;
}

/** Draws the garden at a time of its animation, or finished and still. */
export function drawGarden(
  ctx: CanvasRenderingContext2D,
  garden: Garden,
  palette: Palette,
  at: number | 'still',
): void {
  // Being still stops what depends on time; the lean of the letters still applies.
  const frame = { ctx, garden, palette, time: at === 'still' ? FINISHED_MS : at, isStill: at === 'still' };
  for (const layer of [0, 1]) {
    for (const stem of garden.stems) if (stem.layer === layer) drawStem(frame, stem);
    for (const bloom of garden.blooms) if (bloom.layer === layer) drawBloom(frame, bloom);
    if (layer === 0) drawWord(frame);
  }
}

/** Eases each letter's plants towards a near pointer, or back upright. True while any has a way to go. */
export function updateLean({ letters, size }: Garden, pointer: Point | null, dt: number): boolean {
  // Covers 7% of the remaining way in a frame of 16.67 ms. The cap, met from about 238 ms on,
  // keeps a long frame from overshooting the target.
  const ease = Math.min(1, (0.07 * dt) / 16.67);
  const reach = Math.max(260, 3.2 * size);
  let isMoving = false;
  for (const letter of letters) {
    // Without a pointer both distances are 0, which makes the pull 0 and the target upright.
    const dx = pointer ? pointer.x - letter.x : 0;
    const dy = pointer ? pointer.y - (letter.baseY - 0.6 * size) : 0;
    const away = Math.hypot(dx, dy);
    // Dividing by the distance leaves a direction, scaled by how near the pointer is. The guard
    // avoids dividing by zero when the pointer is right on the spot.
    const pull = away > 0.001 ? smoothstep(1 - away / reach) / away : 0;
    const [toX, toY] = [pull * dx - letter.leanX, pull * dy - letter.leanY];
    letter.leanX += toX * ease;
    letter.leanY += toY * ease;
    // The gap is the one from before this step. The lean is already updated here, so the short
    // circuit skips just the measuring for later letters.
    isMoving ||= Math.hypot(toX, toY) > 0.02;
  }
  return isMoving;
}
