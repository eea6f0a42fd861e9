import type { SwarmRole } from '../../../../../common/swarms';
import { addVec, type Vec3 } from '../space';
import type { VisualFloor } from '../visual-graph';

export const CAMERA_POS: Vec3 = [14, 11, 14];
export const CAMERA_TARGET: Vec3 = [0.3, 1.8, 0.4];
/** Where the camera stands relative to whatever it flies to. */
export const ISO_OFFSET = CAMERA_POS.map((value, axis) => value - CAMERA_TARGET[axis]!) as Vec3;
/** Zooms are pixels per world unit. */
export const DEFAULT_ZOOM = 32;
const FOCUS_ZOOM = 118;
const BOARD_ZOOM = 86;
/** A little below the centres of its chips. */
export const BOARD_CENTER: Vec3 = [0, -2.42, 4.35];
/** A focused floor that was dragged further than this is focused anew by the next click. */
const SAME_PLACE = 0.35;

export interface SceneFocus {
  target: Vec3;
  zoom: number;
  role: SwarmRole | 'work';
  /** The agent, for the focus of a replay. */
  key?: string;
}

/** Equal for two focuses that need no flight between them. */
export const flightKey = (focus: SceneFocus | null): string =>
  focus ? (focus.key ?? [focus.role, ...focus.target, focus.zoom].join()) : '';

export const floorFocus = ({ role, center }: Pick<VisualFloor, 'role' | 'center'>, offset: Vec3): SceneFocus => ({
  role,
  target: addVec(center, offset),
  zoom: FOCUS_ZOOM,
});

export const boardFocus = (offset: Vec3): SceneFocus => ({
  role: 'work',
  target: addVec(BOARD_CENTER, offset),
  zoom: BOARD_ZOOM,
});

/** A second click on the focused floor lets go of it. */
export function afterFloorClick(focus: SceneFocus | null, clicked: SceneFocus): SceneFocus | null {
  if (focus?.role !== clicked.role) return clicked;
  const distance = Math.hypot(...clicked.target.map((value, axis) => value - focus.target[axis]!));
  return distance <= SAME_PLACE ? null : clicked;
}
