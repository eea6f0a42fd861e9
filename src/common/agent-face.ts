/** The parts that an agent's robot face is put together from, in the order in which people choose among them. */
import type { AgentFaceConfig } from './rooms';

export const FRAMES = ['visor', 'hex', 'dome', 'monitor', 'capsule', 'octa'] as const;
export const AGENT_FACE_SENSORS = ['dual', 'mono', 'bar', 'matrix', 'slits', 'ring', 'tri', 'chevron'] as const;
export const AGENT_FACE_DETAILS = ['none', 'antenna', 'twin', 'ears', 'fin', 'halo', 'vents', 'array'] as const;
export const COLORS = [
  'ion',
  'violet',
  'mint',
  'amber',
  'ardix',
  'cyan',
  'lime',
  'rose',
  'silver',
  'graphite',
] as const;

export type FaceFrame = (typeof FRAMES)[number];
export type FaceSensor = (typeof AGENT_FACE_SENSORS)[number];
export type FaceDetail = (typeof AGENT_FACE_DETAILS)[number];
export type FaceColor = (typeof COLORS)[number];

const among = (ids: readonly string[], value: unknown) => typeof value === 'string' && ids.includes(value);

/** Whether a value from outside is a face that can be drawn. */
export function isAgentFaceConfig(value: unknown): value is AgentFaceConfig {
  if (typeof value !== 'object' || value === null) return false;
  const { frame, sen, det, color } = value as Record<keyof AgentFaceConfig, unknown>;
  return (
    among(FRAMES, frame) && among(AGENT_FACE_SENSORS, sen) && among(AGENT_FACE_DETAILS, det) && among(COLORS, color)
  );
}
