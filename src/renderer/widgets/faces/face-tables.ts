/** What the parts of a robot face are called and look like, and the faces that agents get from their names. */
import type { FaceColor, FaceDetail, FaceFrame, FaceSensor } from '../../../common/agent-face';
import type { AgentFaceConfig } from '../../../common/rooms';

/** The glow of sensors and lights, the top of the shell, its bottom. */
export const AGENT_FACE_COLORS: Record<FaceColor, readonly [string, string, string]> = {
  ion: ['#8fb4ff', '#4f7dff', '#1f3fb3'],
  violet: ['#d3b8ff', '#8b5cf6', '#4c1d95'],
  mint: ['#9ff7d6', '#21c08b', '#0b6b4d'],
  amber: ['#ffe08a', '#f0a020', '#8a4b05'],
  ardix: ['#ffc2a6', '#f0642e', '#8c2c0c'],
  cyan: ['#a5f1ff', '#14b8d4', '#0b5f73'],
  lime: ['#e4ff9a', '#8fd11f', '#456b07'],
  rose: ['#ffb3c7', '#ef4874', '#8a1636'],
  silver: ['#ffffff', '#c9ccd3', '#6b7080'],
  graphite: ['#e8ecf2', '#4a4d57', '#1c1d22'],
};

export const AGENT_FACE_COLOR_NAMES: Record<FaceColor, string> = {
  ion: 'Ion',
  violet: 'Violet',
  mint: 'Mint',
  amber: 'Amber',
  ardix: 'Ardix',
  cyan: 'Cyan',
  lime: 'Lime',
  rose: 'Rose',
  silver: 'Silver',
  graphite: 'Graphite',
};

export interface FaceOutline {
  /** On a box of 100 by 100; the fill comes from the group around it. */
  shape: string;
  /** Where the sensors sit: x, y, width, height and corner radius. */
  s: readonly [number, number, number, number, number];
  /** The top edge, where details attach. */
  t: number;
}

export const AGENT_FACE_FRAMES: Record<FaceFrame, FaceOutline> = {
  visor: { shape: '<rect x="12" y="22" width="76" height="62" rx="22"/>', s: [20, 35, 60, 32, 12], t: 22 },
  hex: { shape: '<path d="M50 9 87 30v40L50 91 13 70V30z" stroke-linejoin="round"/>', s: [23, 36, 54, 29, 7], t: 9 },
  dome: {
    shape: '<path d="M14 58a36 36 0 0 1 72 0v20q0 10-10 10H24q-10 0-10-10z"/>',
    s: [24, 42, 52, 28, 14],
    t: 22,
  },
  monitor: {
    shape:
      '<rect x="10" y="18" width="80" height="58" rx="11"/><rect x="40" y="75" width="20" height="9"/><rect x="27" y="83" width="46" height="7" rx="3.5"/>',
    s: [18, 26, 64, 42, 6],
    t: 18,
  },
  capsule: { shape: '<rect x="23" y="9" width="54" height="82" rx="27"/>', s: [29, 31, 42, 30, 15], t: 9 },
  octa: {
    shape: '<path d="M33 12h34l21 21v34L67 88H33L12 67V33z" stroke-linejoin="round"/>',
    s: [21, 36, 58, 29, 5],
    t: 12,
  },
};

export const AGENT_FACE_FRAME_NAMES: Record<FaceFrame, string> = {
  visor: 'Visor',
  hex: 'Hex',
  dome: 'Dome',
  monitor: 'Monitor',
  capsule: 'Capsule',
  octa: 'Octa',
};

export const AGENT_FACE_SENSOR_NAMES: Record<FaceSensor, string> = {
  dual: 'Twin LED',
  mono: 'Mono lens',
  bar: 'Scanner',
  matrix: 'Dot matrix',
  slits: 'Slits',
  ring: 'Rings',
  tri: 'Tri dot',
  chevron: 'Chevrons',
};

export const AGENT_FACE_DETAIL_NAMES: Record<FaceDetail, string> = {
  none: 'None',
  antenna: 'Antenna',
  twin: 'Twin aerial',
  ears: 'Ear pods',
  fin: 'Fin',
  halo: 'Halo',
  vents: 'Vents',
  array: 'Sensor array',
};

export interface FacePreset {
  name: string;
  role: string;
  face: AgentFaceConfig;
}

const preset = (
  name: string,
  role: string,
  frame: FaceFrame,
  sen: FaceSensor,
  det: FaceDetail,
  color: FaceColor,
): FacePreset => ({ name, role, face: { frame, sen, det, color } });

/** Their order decides which face a name gets. */
export const AGENT_FACE_PRESETS: readonly FacePreset[] = [
  preset('Bolt', 'Builder', 'visor', 'dual', 'antenna', 'ion'),
  preset('Sage', 'Researcher', 'dome', 'mono', 'halo', 'violet'),
  preset('Patch', 'Bug fixer', 'monitor', 'matrix', 'vents', 'mint'),
  preset('Warden', 'Security review', 'octa', 'slits', 'ears', 'graphite'),
  preset('Scout', 'Explorer', 'capsule', 'ring', 'twin', 'lime'),
  preset('Pixel', 'Designer', 'monitor', 'tri', 'array', 'rose'),
  preset('Echo', 'Support', 'dome', 'bar', 'ears', 'cyan'),
  preset('Nimbus', 'Infra & deploys', 'hex', 'bar', 'fin', 'silver'),
  preset('Byte', 'Data analyst', 'hex', 'matrix', 'antenna', 'amber'),
  preset('Juno', 'Planner', 'capsule', 'mono', 'array', 'violet'),
  preset('Ember', 'Growth', 'visor', 'chevron', 'fin', 'ardix'),
  preset('Mochi', 'Ops runner', 'octa', 'tri', 'vents', 'mint'),
  preset('Halo', 'QA', 'visor', 'ring', 'halo', 'silver'),
  preset('Dash', 'Speed runs', 'capsule', 'slits', 'antenna', 'rose'),
  preset('Quill', 'Writer', 'dome', 'dual', 'twin', 'amber'),
  preset('Ziggy', 'Experiments', 'hex', 'chevron', 'ears', 'cyan'),
];

export const pick = <T>(list: readonly T[], seed: number): T => list[Math.abs(seed) % list.length]!;

/** The face of an agent that has none of its own. */
export function faceForName(name: string): AgentFaceConfig {
  const first = (name.trim()[0] ?? 'A').toUpperCase();
  return { ...pick(AGENT_FACE_PRESETS, first.charCodeAt(0)).face };
}

/** A colour that had another name once. */
export const legacyFaceColor = (color: string): string => (color === 'vorn' ? 'ardix' : color);

/** An unsigned 32-bit number that belongs to the text. */
export function hashId(text: string): number {
  let hash = 0;
  for (let i = 0; i < text.length; i += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) >>> 0;
  return hash;
}
