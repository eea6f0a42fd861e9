import { AGENT_FACE_DETAILS, AGENT_FACE_SENSORS, COLORS, FRAMES, isAgentFaceConfig } from '../../../common/agent-face';
import type { AgentFaceConfig } from '../../../common/rooms';
import { faceForName, legacyFaceColor, pick } from './face-tables';

/** A face that can be drawn, whatever was stored; a value that is none gives the face of the name. */
export function normalizeAgentFace(value: unknown, name: string): AgentFaceConfig {
  if (typeof value !== 'object' || value === null) return faceForName(name);
  const color = 'color' in value && typeof value.color === 'string' ? legacyFaceColor(value.color) : undefined;
  const face = { ...value, ...(color !== undefined && { color }) };
  return isAgentFaceConfig(face) ? face : faceForName(name);
}

const anyOf = <T>(list: readonly T[]): T => pick(list, Math.floor(Math.random() * list.length));

export const randomAgentFace = (): AgentFaceConfig => ({
  frame: anyOf(FRAMES),
  sen: anyOf(AGENT_FACE_SENSORS),
  det: anyOf(AGENT_FACE_DETAILS),
  color: anyOf(COLORS),
});
