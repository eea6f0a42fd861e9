/*
 * Draws the shared board and the chips that lie on it. The board takes its size from the number of
 * chips through the same grid module that supplies the chip type, while each chip stands at its
 * node's own position and is not a child of the board. Both must therefore be moved together by
 * whatever holds them.
 */
import { memo } from 'react';
import { useScenePalette } from '../palettes';
import { type VisualWorkNode, WORK_SLOT, workGrid } from '../visual-graph';
import { BOARD_CENTER } from './scene-focus';
import { SceneLabel } from './scene-label';

/**
 * Added once to the whole width and depth, which leaves 0.55 on either side of the slots.
 */
const MARGINS = 1.1;

export const WorkBoard = memo(function WorkBoard({ count }: { count: number }) {
  const { neutral, textMuted } = useScenePalette();
  const { columns, rows } = workGrid(count);
  // Whole slots, so a last row that is only partly filled still gets its full depth.
  const [width, depth] = [columns * WORK_SLOT.width + MARGINS, rows * WORK_SLOT.depth + MARGINS];
  return (
    <group position={BOARD_CENTER}>
      <mesh>
        <boxGeometry args={[width, 0.08, depth]} />
        <meshStandardMaterial color={neutral} roughness={0.7} transparent opacity={0.16} depthWrite={false} />
      </mesh>
      <SceneLabel position={[-width / 2 + 0.12, 0.2, depth / 2]} size={0.15} color={textMuted} side="right">
        SHARED BOARD
      </SceneLabel>
    </group>
  );
});

export const WorkChip = memo(function WorkChip({ node, active }: { node: VisualWorkNode; active: boolean }) {
  const palette = useScenePalette();
  // One tint feeds both surface and glow; the labels keep their colours, so they read the same on
  // an active chip.
  const tint = active ? palette.workActive : palette.neutral;
  return (
    <group position={node.position}>
      <mesh>
        <boxGeometry args={[1.5, 0.14, 0.64]} />
        <meshStandardMaterial
          color={tint}
          emissive={tint}
          emissiveIntensity={active ? 0.3 : 0.06}
          transparent
          opacity={active ? 0.45 : 0.22}
          depthWrite={false}
        />
      </mesh>
      <group position-y={0.32}>
        <SceneLabel size={0.12} maxWidth={1.45} color={palette.text} side="above">
          {node.title}
        </SceneLabel>
        <SceneLabel size={0.09} color={palette.textMuted} side="below">
          {node.status}
        </SceneLabel>
      </group>
    </group>
  );
});
