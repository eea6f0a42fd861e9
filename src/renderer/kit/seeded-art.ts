/**
 * What the generated pictures of people and workspaces look like. Everything follows from a hash of a seed text, so
 * the same seed gives the same picture in every window and on every computer.
 */
const PALETTES = [
  ['#FF6B6B', '#FFD93D', '#6BCB77', '#4D96FF', '#9B5DE5'],
  ['#F15BB5', '#FEE440', '#00BBF9', '#00F5D4', '#9B5DE5'],
  ['#264653', '#2A9D8F', '#E9C46A', '#F4A261', '#E76F51'],
  ['#1E1B4B', '#6366F1', '#A78BFA', '#F472B6', '#FBBF24'],
  ['#FF9F1C', '#FFBF69', '#CBF3F0', '#2EC4B6', '#3D5A80'],
  ['#3A86FF', '#8338EC', '#FF006E', '#FB5607', '#FFBE0B'],
  ['#0B3D2E', '#1B998B', '#C5D86D', '#F46036', '#E7E5DF'],
  ['#22223B', '#4A4E69', '#9A8C98', '#F2A65A', '#F2E9E4'],
] as const;

/** 32-bit FNV-1a over whole UTF-16 code units. */
export function hash(text: string): number {
  let value = 2166136261;
  for (let i = 0; i < text.length; i += 1) value = Math.imul(value ^ text.charCodeAt(i), 16777619);
  return value >>> 0;
}

/** One small number out of a hash. */
const bits = (h: number, shift: number, mod: number) => ((h >>> shift) ^ (h >>> (shift + 11))) % mod;

function pickColors(h: number, count: number): string[] {
  const palette = PALETTES[h % 8]!;
  const start = bits(h, 3, 5);
  return Array.from({ length: count }, (_, i) => palette[(start + 2 * i) % 5]!);
}

function luminance(color: string): number {
  const [r, g, b] = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16)) as [number, number, number];
  return (0.299 * r + 0.587 * g + 0.114 * b) / 255;
}

export function faceArt(seed: string) {
  const h = hash(seed.trim().toLowerCase() || '?');
  const [background, body] = pickColors(h, 2) as [string, string];
  const tx = bits(h, 5, 9) - 4;
  const ty = bits(h, 8, 7) - 2;
  return {
    background,
    body,
    ink: luminance(body) > 0.62 ? '#1a1a1a' : '#ffffff',
    tx,
    ty,
    rotate: bits(h, 12, 50) - 25,
    corner: bits(h, 15, 2) === 1 ? 18 : 7,
    spread: 3 + bits(h, 17, 2),
    mouth: bits(h, 19, 3),
    x: 18 + 0.5 * tx,
    y: 18 + 0.4 * ty,
  };
}

export function tileArt(seed: string, label?: string) {
  const h = hash(`ws:${seed.trim().toLowerCase()}`);
  const [background, circle, square, accent] = pickColors(h, 4) as [string, string, string, string];
  return {
    background,
    circle,
    square,
    accent,
    letter: [...(label ?? seed).trim()][0]?.toUpperCase() ?? '',
    cx: 8 + bits(h, 6, 20),
    cy: 8 + bits(h, 9, 20),
    turn: 45 * bits(h, 13, 4),
    variant: bits(h, 16, 3),
  };
}
