/*
 * Draws one role's floor as a translucent slab with a tinted top, an outline and a label, and adds
 * a ring while it has the focus. Size, place and label come from the floor it is given and the
 * colour from the scene palette. The frame callback writes the entrance scale straight to the
 * group, so growing in needs no React render.
 */
import { useFrame } from '@react-three/fiber';
import { memo, useMemo, useRef, useState } from 'react';
import { BoxGeometry, EdgesGeometry, type Group } from 'three';
import { prefersStillness } from '../../../../lib/slow-clock';
import { useScenePalette } from '../palettes';
import { smootherstep } from '../space';
import type { VisualFloor } from '../visual-graph';
import { SceneLabel } from './scene-label';
import { FLAT, noHit, useDisposed } from './scene-parts';

const THICKNESS = 0.08;
const ENTRANCE_MS = 1250;

export const RoleFloor = memo(function RoleFloor({ floor, focused }: { floor: VisualFloor; focused: boolean }) {
  const { role, label, center, width, depth } = floor;
  const color = useScenePalette().role(role);
  const outline = useDisposed(
    useMemo(() => new EdgesGeometry(new BoxGeometry(width, THICKNESS, depth)), [width, depth]),
  );
  const group = useRef<Group>(null);
  // The initialiser runs once per mount, so later renders don't restart the entrance. With
  // stillness preferred the start lies a full entrance back, and the first frame already draws the
  // final size.
  const [enteredAt] = useState(() => performance.now() - (prefersStillness() ? ENTRANCE_MS : 0));
  useFrame(({ invalidate }) => {
    const progress = (performance.now() - enteredAt) / ENTRANCE_MS;
    // Grows from 82 % to full size, with height left alone: half way through, the scale is 0.82 +
    // 0.18 × 0.5 = 0.91.
    const scale = 0.82 + 0.18 * smootherstep(progress);
    group.current?.scale.set(scale, 1, scale);
    // The canvas draws on demand, so without this request the entrance would stop after one frame.
    if (progress < 1) invalidate();
  });

  // The shorter side keeps the ring inside the floor: at 6 by 4 its radii are 0.72 and 0.88.
  const side = Math.min(width, depth);
  return (
    <group ref={group} name={`floor:${role}`} position={center}>
      <mesh position-y={-0.05}>
        <boxGeometry args={[width, THICKNESS, depth]} />
        <meshStandardMaterial
          color={color}
          emissive={color}
          emissiveIntensity={focused ? 0.42 : 0.14}
          metalness={0.08}
          roughness={0.55}
          transparent
          opacity={focused ? 0.38 : 0.22}
          depthWrite={false}
        />
      </mesh>
      <mesh position-y={-0.005} rotation={FLAT}>
        <planeGeometry args={[width, depth]} />
        <meshStandardMaterial color={color} roughness={0.75} transparent opacity={0.16} depthWrite={false} />
      </mesh>
      <lineSegments geometry={outline} raycast={noHit}>
        <lineBasicMaterial color={color} transparent opacity={focused ? 1 : 0.7} />
      </lineSegments>
      {focused && (
        <mesh position-y={0.02} rotation={FLAT}>
          <ringGeometry args={[0.18 * side, 0.22 * side, 48]} />
          <meshBasicMaterial color={color} transparent opacity={0.7} depthWrite={false} />
        </mesh>
      )}
      <SceneLabel position={[-width / 2 + 0.12, 0.2, depth / 2 + 0.02]} size={0.16} color={color} side="right">
        {label.toUpperCase()}
      </SceneLabel>
    </group>
  );
});
