/**
 * Lays out the word and grows its plants from a seed. A plant's points are offsets from the middle of its letter's
 * baseline, in multiples of the font size, with y pointing down. The order of the random draws makes the garden: that
 * includes the order of the fields in the records below.
 */
import { clamp, lerp } from '../../lib/curves';
import { mulberry32, type Point, pathLength, type Random, TAU } from './geometry';

const WORD = 'Nuvra';
export const FONT_STACK = '"Playfair Display", Georgia, "Times New Roman", serif';

/**
 * Plants refer to their letter by its index in the garden. The leans are rewritten in place by
 * updateLean, so they must be read afresh at each frame.
 */
export interface Letter {
  ch: string;
  index: number;
  /** Its middle, baseline, width and half width, in pixels. */
  x: number;
  baseY: number;
  w: number;
  hw: number;
  /** When it begins to show. All times are milliseconds of the animation. */
  birth: number;
  /** Towards the pointer, from -1 to 1. */
  leanX: number;
  leanY: number;
}

/** Behind the letters, or in front of them. */
type Layer = 0 | 1;

/**
 * The base and length are in multiples of the font size; the angle is in radians on the canvas,
 * not relative to the stem.
 */
interface Leaf {
  base: Point;
  angle: number;
  len: number;
  delay: number;
}

/**
 * The line starts at the foot and is revealed from there. The width is a multiple of the font
 * size, like the points.
 */
export interface Stem {
  id: number;
  letter: number;
  pts: Point[];
  layer: Layer;
  delay: number;
  dur: number;
  width: number;
  leaves: Leaf[];
}

/**
 * The point is the middle of a poppy, but the foot of a pod or leaf, which extends from it along
 * `rot`. The seed fixes the shape of a poppy's petals.
 */
export interface Bloom extends Point {
  id: number;
  kind: 'poppy' | 'pod' | 'leaf';
  letter: number;
  rot: number;
  size: number;
  delay: number;
  layer: Layer;
  seed: number;
}

export interface Garden {
  letters: Letter[];
  stems: Stem[];
  blooms: Bloom[];
  /** The font size in pixels. */
  size: number;
}

/** What the plants of one letter grow with. */
interface Bed {
  garden: Garden;
  letter: Letter;
  rnd: Random;
  traits: ReturnType<typeof wordTraits>;
}

/**
 * What is left out is drawn at random. Setting or omitting an option therefore also changes how
 * many numbers are used up, and with it everything that grows later in that letter.
 */
interface StemOptions {
  layer?: Layer;
  isBranch?: boolean;
  end?: 'curl' | 'poppy';
}

const STEM_WIDTH = 0.017;
const BRANCH_WIDTH = STEM_WIDTH * 0.82;

const spread = (rnd: Random, most: number) => (2 * rnd() - 1) * most;
const sign = (rnd: Random) => (rnd() < 0.5 ? -1 : 1);
/**
 * In milliseconds for a length in font sizes: 1 takes 620, and anything shorter than about 0.52
 * takes 320.
 */
const growthMs = (length: number) => Math.max(320, 620 * length);
/**
 * Counts both lists, so stems and blooms never share an id as long as nothing is removed while
 * growing. The id picks the plant's shiver.
 */
const nextId = ({ stems, blooms }: Garden) => stems.length + blooms.length + 1;

/** The point and the heading at a fraction of a line's points. */
function sampleStem(pts: readonly Point[], u: number): { point: Point; heading: number } {
  // A heading needs two points; with fewer it is 0.
  if (pts.length < 2) return { point: pts[0] ?? { x: 0, y: 0 }, heading: 0 };
  // At least 1, so that there is a point before it to take the heading from. Halfway along 41
  // points this is index 20.
  const index = clamp(Math.round(u * (pts.length - 1)), 1, pts.length - 1);
  const [before, point] = [pts[index - 1]!, pts[index]!];
  return { point, heading: Math.atan2(point.y - before.y, point.x - before.x) };
}

/**
 * Walks 40 equal steps from the base while the heading turns, so the line has 41 points and a
 * length of exactly `len`, however much it winds.
 */
function vine(rnd: Random, base: Point, dir: number, len: number, curviness: number): Point[] {
  const bend = spread(rnd, 0.6);
  const amp = (0.35 + 0.45 * rnd()) * curviness;
  const waves = 1 + 1.6 * rnd();
  const phase = TAU * rnd();
  const pts = [base];
  for (let step = 1; step <= 40; step++) {
    const u = step / 40;
    // The bend builds up evenly to the tip. The wave fades in over the first third, so the vine
    // sets off along `dir`.
    const heading = dir + bend * u + amp * Math.sin(u * Math.PI * waves + phase) * Math.min(1, 3 * u);
    const { x, y } = pts[step - 1]!;
    pts.push({ x: x + (Math.cos(heading) * len) / 40, y: y + (Math.sin(heading) * len) / 40 });
  }
  return pts;
}

/** A spiral that tightens while it drifts forwards. */
function curl(rnd: Random, base: Point, dir: number): Point[] {
  const widest = 0.05 + 0.05 * rnd();
  const side = -sign(rnd);
  return Array.from({ length: 14 }, (_, index) => {
    const u = (index + 1) / 14;
    const angle = dir + side * u * 1.6 * TAU;
    // The radius shrinks to half by the last point, while the centre has moved 0.16 font sizes
    // ahead and the angle has made 1.6 turns.
    const radius = widest * (1 - 0.5 * u);
    return {
      x: base.x + radius * Math.cos(angle) + 0.16 * u * Math.cos(dir),
      y: base.y + radius * Math.sin(angle) + 0.16 * u * Math.sin(dir),
    };
  });
}

/**
 * Extends a stem that is already planted, in place. Its leaves and duration were worked out before
 * this and don't count the curl, so planting has to come first.
 */
function addCurl({ rnd }: Bed, { pts }: Stem): void {
  const { point, heading } = sampleStem(pts, 1);
  pts.push(...curl(rnd, point, heading));
}

function addBloom({ garden, letter, rnd }: Bed, bloom: Omit<Bloom, 'id' | 'letter' | 'seed'>): void {
  garden.blooms.push({ ...bloom, id: nextId(garden), letter: letter.index, seed: Math.floor(1e9 * rnd()) });
}

/** Gives the line its leaves and puts it into the garden. */
function plant(bed: Bed, line: Pick<Stem, 'pts' | 'layer' | 'delay' | 'dur'>, isBranch: boolean): Stem {
  const { garden, letter, rnd, traits } = bed;
  // Leafiness runs from 0.6 to 1.4, so a stem gets 3 leaves at most, and no more than 1 at the low
  // end.
  const leaves = Array.from({ length: Math.floor(2.8 * traits.leafiness * rnd()) }, (_, index): Leaf => {
    // The same fraction sets place and time: at 0.5 on a stem that takes 620 ms, the leaf opens
    // 310 ms after the stem starts.
    const u = 0.25 + 0.6 * rnd();
    const { point, heading } = sampleStem(line.pts, u);
    return {
      base: point,
      angle: heading + (index % 2 ? -1 : 1) * (0.55 + 0.5 * rnd()),
      len: (0.14 + 0.2 * rnd()) * (isBranch ? 0.8 : 1),
      delay: line.delay + u * line.dur,
    };
  });
  const stem = {
    ...line,
    id: nextId(garden),
    letter: letter.index,
    width: isBranch ? BRANCH_WIDTH : STEM_WIDTH,
    leaves,
  };
  garden.stems.push(stem);
  return stem;
}

/**
 * The radius in multiples of the font size, from about 0.14 (0.17 * 0.85) up to 0.43 (0.33 * 1.3).
 */
const poppySize = ({ rnd, traits }: Bed) => (0.17 + 0.16 * rnd()) * traits.bloomScale;
const leafSize = ({ rnd }: Bed) => 0.16 + 0.16 * rnd();

function addPoppy(bed: Bed, { x, y }: Point, delay: number, isBranch: boolean): void {
  const { garden, letter, rnd } = bed;
  const size = poppySize(bed) * (isBranch ? 0.75 : 1);
  // Most of those over a letter stay behind it, so that the word can be read.
  const isOverLetter = y > -0.78 && y < 0.05 && Math.abs(x) < letter.hw / garden.size;
  // Over the letter 22% go in front, elsewhere 60%. Both ways use one random number.
  const layer = (isOverLetter ? rnd() >= 0.78 : rnd() < 0.6) ? 1 : 0;
  addBloom(bed, { kind: 'poppy', x, y, size, layer, rot: spread(rnd, 0.5), delay: delay + 60 });
  // One poppy in ten gets a smaller companion beside it, on the same layer, that opens 120 ms
  // later.
  if (rnd() >= 0.1) return;
  addBloom(bed, {
    kind: 'poppy',
    x: x + sign(rnd) * 0.5 * size,
    y: y + 0.18 * size,
    rot: spread(rnd, 0.5),
    size: size * (0.6 + 0.3 * rnd()),
    delay: delay + 180,
    layer,
  });
}

/**
 * After the poppies, the rest splits into 45% pods, 15% leaves and 40% curls. With a poppy chance
 * of 0.3 that makes 30% poppies, 31.5% pods, 10.5% leaves and 28% curls.
 */
function endKind({ rnd, traits }: Bed): Bloom['kind'] | 'curl' {
  if (rnd() < traits.poppyChance) return 'poppy';
  const draw = rnd();
  if (draw < 0.45) return 'pod';
  return draw < 0.6 ? 'leaf' : 'curl';
}

/**
 * Grows the line, plants it with its leaves, then finishes its tip. The stem is returned so that a
 * branch can start from it.
 */
function addStem(bed: Bed, base: Point, dir: number, length: number, delay: number, options: StemOptions = {}): Stem {
  const { rnd, traits } = bed;
  // The default layer uses up a random number only when no layer is given.
  const { isBranch = false, layer = rnd() < 0.42 ? 1 : 0 } = options;
  const pts = vine(rnd, base, dir, length, traits.curviness);
  const stem = plant(bed, { pts, layer, delay, dur: growthMs(length) }, isBranch);
  const kind = options.end ?? endKind(bed);
  const { point, heading } = sampleStem(pts, 1);
  // At 80% of its time the eased line has covered about 99% of its length, so the bloom opens on a
  // tip that has arrived.
  const bloomDelay = delay + 0.8 * stem.dur;
  if (kind === 'curl') addCurl(bed, stem);
  else if (kind === 'poppy') addPoppy(bed, point, bloomDelay, isBranch);
  else {
    const size = kind === 'pod' ? 0.11 + 0.05 * rnd() : leafSize(bed);
    addBloom(bed, { kind, ...point, rot: heading, size, delay: bloomDelay, layer });
  }
  return stem;
}

/** A vine from this letter back over the one before it. */
function addBridge(bed: Bed, previous: Letter): void {
  const { garden, letter, rnd } = bed;
  // Both feet are measured from this letter's middle, since the stem belongs to it; the foot on
  // the previous letter thus usually has a negative x.
  const foot = ({ x, w }: Letter): Point => ({
    x: (x - letter.x + spread(rnd, 0.35) * w) / garden.size,
    y: -(0.05 + 0.55 * rnd()),
  });
  const [from, to] = [foot(letter), foot(previous)];
  const bulge = (0.4 + 0.4 * rnd()) * sign(rnd);
  const bezier = (t: number, a: number, b: number, c: number, d: number) =>
    (1 - t) ** 3 * a + 3 * (1 - t) ** 2 * t * b + 3 * (1 - t) * t * t * c + t ** 3 * d;
  // In 45% of cases the vine stops short. The curve below still divides by 24, so 18 points end at
  // 17/24, about 71% of the way across, rather than squeezing the whole curve into fewer points.
  const count = rnd() < 0.45 ? Math.round(25 * (0.7 + 0.2 * rnd())) : 25;
  const pts = Array.from({ length: count }, (_, step) => ({
    x: bezier(step / 24, from.x, lerp(from.x, to.x, 0.33), lerp(from.x, to.x, 0.67), to.x),
    y: bezier(step / 24, from.y, from.y + bulge, to.y + bulge, to.y),
  }));
  // Drawn before planting, which uses random numbers for the leaves; moving it would give other
  // gardens.
  const end = rnd();
  // A curve's length isn't known beforehand as a vine's is, so it is measured to set the duration.
  const stem = plant(bed, { pts, layer: 1, delay: letter.birth + 90, dur: growthMs(pathLength(pts)) }, true);
  if (end < 0.5) addCurl(bed, stem);
  else {
    const { point, heading } = sampleStem(pts, 1);
    // Half of the bridges end in a curl, a quarter in a leaf and a quarter in a poppy. This poppy
    // skips addPoppy, so it stays in front and gets no companion.
    const kind = end < 0.75 ? 'leaf' : 'poppy';
    const size = kind === 'leaf' ? leafSize(bed) : poppySize(bed);
    addBloom(bed, { kind, ...point, rot: heading, size, delay: stem.delay + 0.8 * stem.dur, layer: 1 });
  }
}

function growLetter(bed: Bed): void {
  const { garden, letter, rnd, traits } = bed;
  const { index, birth } = letter;
  const width = letter.w / garden.size;

  // One climber, or in 45% of cases a second that starts 130 ms after the first.
  for (const [climber, wait] of (rnd() < 0.45 ? [40, 170] : [40]).entries()) {
    const base = { x: (0.7 * rnd() - 0.35) * width, y: -0.3 * rnd() };
    // Straight up, as y points down, give or take 0.35 radians, plus a tilt the whole word shares.
    const dir = -Math.PI / 2 + spread(rnd, 0.35) + traits.lean / 2;
    const length = 0.6 + 0.5 * rnd();
    // The first climber of the first letter must end in a poppy, so one is grown whatever the
    // draws.
    const stem = addStem(bed, base, dir, length, birth + wait, index === 0 && climber === 0 ? { end: 'poppy' } : {});
    if (rnd() >= 0.3) continue;
    // The branch starts 35% to 70% along. If a curl has been added, the stem has 55 points, and
    // 70% is index 38, still on the vine rather than in the curl.
    const { point, heading } = sampleStem(stem.pts, 0.35 + 0.35 * rnd());
    const branchDir = heading + sign(rnd) * (0.35 + 0.6 * rnd());
    const options = { layer: stem.layer, isBranch: true };
    // At 45% of its time the eased parent has drawn about 83% of its line, so the branch doesn't
    // sprout from empty space. It shares the parent's layer.
    addStem(bed, point, branchDir, length * (0.35 + 0.2 * rnd()), stem.delay + 0.45 * stem.dur, options);
  }
  // In 40% of cases a short stem also hangs down from the letter.
  if (rnd() < 0.4) {
    const base = { x: spread(rnd, 0.3) * width, y: -(0.1 + 0.35 * rnd()) };
    addStem(bed, base, Math.PI / 2 + spread(rnd, 0.4), 0.35 + 0.35 * rnd(), birth + 160);
  }
  const tendril: StemOptions = { layer: 1, end: 'curl' };
  // The word's outer ends get a tendril in front: to the left from the first letter, to either
  // side from the last.
  if (index === 0) {
    addStem(bed, { x: -0.3 * width, y: -0.15 }, Math.PI + spread(rnd, 0.45), 0.45 + 0.3 * rnd(), birth + 120, tendril);
  }
  if (index === WORD.length - 1) {
    const dir = (rnd() < 0.5 ? 0 : Math.PI) + spread(rnd, 0.7);
    addStem(bed, { x: 0.25 * width, y: -0.2 }, dir, 0.45 + 0.25 * rnd(), birth + 150, tendril);
  }
  // The first letter has none before it, and uses up no random number here.
  if (index > 0 && rnd() < traits.bridgeChance) addBridge(bed, garden.letters[index - 1]!);
}

/**
 * Drawn once for each garden and shared by its letters, so that their plants look like one kind.
 */
const wordTraits = (rnd: Random) => ({
  poppyChance: 0.24 + 0.22 * rnd(),
  leafiness: 0.6 + 0.8 * rnd(),
  lean: -0.3 + 0.6 * rnd(),
  bloomScale: 0.85 + 0.45 * rnd(),
  curviness: 0.8 + 0.6 * rnd(),
  bridgeChance: 0.45 + 0.35 * rnd(),
});

type TextMeasurer = { font: string; measureText(text: string): { width: number } };

function layOutWord(ctx: TextMeasurer, width: number, height: number): Garden {
  ctx.font = `600 100px ${FONT_STACK}`;
  // Measured at 100 pixels, so dividing by 100 gives widths in multiples of the font size. A
  // letter that measures next to nothing counts as 0.35, which keeps the total above zero.
  const units = [...WORD].map((ch) => ctx.measureText(ch).width / 100).map((unit) => (unit > 0.01 ? unit : 0.35));
  const total = units.reduce((sum, unit) => sum + unit);
  // The width or the height limits the size, whichever is tighter. At 856 by 246 with a total of
  // 2.95, the width allows about 203 and the height 127.92, so 127.92 is used.
  const size = clamp(Math.min(((width < 600 ? 0.62 : 0.7) * width) / total, 0.52 * height), 20, 220);
  let right = (width - total * size) / 2;
  const letters = [...WORD].map((ch, index) => {
    const w = units[index]! * size;
    // Moves to the letter's right edge first; its middle is then half a width back.
    right += w;
    return {
      ch,
      index,
      x: right - w / 2,
      baseY: 0.84 * height,
      w,
      hw: w / 2,
      birth: 200 + 90 * index,
      leanX: 0,
      leanY: 0,
    };
  });
  return { letters, stems: [], blooms: [], size };
}

/** `ctx` only measures the letters; its font is changed. */
export function buildGarden(ctx: TextMeasurer, width: number, height: number, seed: number): Garden {
  const garden = layOutWord(ctx, width, height);
  const traits = wordTraits(mulberry32(seed));
  for (const letter of garden.letters) {
    // Each letter has its own generator, so a change in what one letter draws doesn't reshuffle
    // the random numbers of the next.
    growLetter({ garden, letter, traits, rnd: mulberry32(seed + 1013 * letter.index + 7) });
  }
  // Drops blooms that come within 2 pixels of the top or bottom edge. This waits until everything
  // has grown, so that ids and random draws of the others don't depend on the canvas height.
  const blooms = garden.blooms.filter((bloom) => {
    const y = garden.letters[bloom.letter]!.baseY + bloom.y * garden.size;
    const reach = bloom.size * garden.size * (bloom.kind === 'poppy' ? 1.3 : 1);
    return y - reach > 2 && y + reach < height - 2;
  });
  return { ...garden, blooms };
}
