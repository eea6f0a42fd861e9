/*
 * Draws one cable as an arched line between two points, solid for a spawn and dashed for work. A
 * change of the ends or of the figure's scale builds a new geometry, while the line object and its
 * material stay for the life of the component and only take new colour and opacity.
 */
import { memo, useMemo, useState } from 'react';
import { QuadraticBezierCurve3, Vector3 } from 'three';
import { Line2 } from 'three/addons/lines/Line2.js';
import { LineGeometry } from 'three/addons/lines/LineGeometry.js';
import { LineMaterial } from 'three/addons/lines/LineMaterial.js';
import type { Vec3 } from '../space';
import type { VisualEdge } from '../visual-graph';
import { useDisposed } from './scene-parts';

const LOOKS = {
  spawn: { endHeight: 0.78, opacity: 0.82, material: { linewidth: 1.7 } },
  work: { endHeight: 0.22, opacity: 0.58, material: { linewidth: 1.15, dashed: true, dashSize: 0.12, gapSize: 0.08 } },
};
const START_HEIGHT = 0.86;
const DIM_OPACITY = 0.14;

function arc(start: Vector3, end: Vector3): LineGeometry {
  // Longer cables arch higher up to a limit: a distance of 5 gives 0.35 + 0.6 = 0.95, and from
  // about 17 on it stays at 2.4.
  const lift = Math.min(2.4, 0.35 + 0.12 * start.distanceTo(end));
  const middle = start.clone().lerp(end, 0.5);
  middle.y = Math.max(start.y, end.y) + lift;
  const geometry = new LineGeometry().setFromPoints(new QuadraticBezierCurve3(start, middle, end).getPoints(20));
  // Dashes need the length of the line up to each point.
  return new Line2(geometry).computeLineDistances().geometry;
}

interface Props {
  from: Vec3;
  to: Vec3;
  /** Never changes for one cable. */
  type: VisualEdge['type'];
  color: string;
  dim: boolean;
  fromScale: number;
  appear: number;
}

export const StringCable = memo(function StringCable({ from, to, type, color, dim, fromScale, appear }: Props) {
  const look = LOOKS[type];
  // Taken apart into numbers because callers may pass new arrays with equal values, which would
  // otherwise rebuild the geometry.
  const [[x0, y0, z0], [x1, y1, z1]] = [from, to];
  const geometry = useMemo(
    () => arc(new Vector3(x0, y0 + START_HEIGHT * fromScale, z0), new Vector3(x1, y1 + look.endHeight, z1)),
    [x0, y0, z0, x1, y1, z1, fromScale, look],
  );
  // Created once with the look of the first render, which is why the type must not change. Later
  // geometries arrive through the prop below.
  const [line] = useState(
    () => new Line2(geometry, new LineMaterial({ ...look.material, transparent: true, depthWrite: false })),
  );
  useDisposed(geometry);
  useDisposed(line.material);
  return (
    <primitive
      object={line}
      geometry={geometry}
      material-color={color}
      material-opacity={(dim ? DIM_OPACITY : look.opacity) * appear}
    />
  );
});
