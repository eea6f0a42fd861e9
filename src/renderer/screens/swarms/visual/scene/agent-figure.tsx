/*
 * Draws one agent of the swarm scene as a robot with a glow, a shadow, labels and marks for its
 * state. AgentFigure turns the node's status, `dim` and `enter` into colour, opacity and size, and
 * Robot builds the body from them with BodyMaterial. Motion bypasses React: a frame callback
 * writes position, rotation and glow straight to the objects held in refs. Clicks go back through
 * `onSelect` with the node's id.
 */
import { type ThreeEvent, useFrame } from '@react-three/fiber';
import { memo, useRef } from 'react';
import type { Group, MeshStandardMaterial } from 'three';
import { useScenePalette } from '../palettes';
import type { VisualAgentNode } from '../visual-graph';
import { SceneLabel } from './scene-label';
import { FLAT } from './scene-parts';
import { useCursor } from './use-cursor';

/** Below this share of its entrance a figure isn't there yet. */
const MIN_ENTER = 0.012;

interface Props {
  node: VisualAgentNode;
  selected: boolean;
  dim: boolean;
  /** How far it has grown in, from 0 to 1. */
  enter: number;
  /**
   * Should keep its identity between renders, or the memo on the figure has no effect.
   */
  onSelect: (id: string) => void;
}

/** An agent as a small robot. At work it bobs, sways, glows and raises an arm. */
export const AgentFigure = memo(function AgentFigure({ node, selected, dim, enter, onSelect }: Props) {
  const palette = useScenePalette();
  const color = palette.role(node.role);
  const working = node.visualStatus === 'working';
  // An error fades the figure and lowers its labels just as death does; the tilted bar further
  // down tells the two apart.
  const isDead = node.visualStatus === 'dead' || node.visualStatus === 'error';
  // Dimming takes precedence over the fading of the dead, and the entrance scales either: a dimmed
  // figure halfway in gets 0.32 * 0.5 = 0.16.
  const opacity = (dim ? 0.32 : isDead ? 0.48 : 1) * Math.max(enter, 0.02);

  const figure = useRef<Group>(null);
  const glow = useRef<MeshStandardMaterial>(null);
  useFrame(() => {
    if (!figure.current || !glow.current) return;
    const seconds = performance.now() / 1000;
    // Zero unless the agent works, so the sums below settle on the resting pose. The speeds are
    // radians per second: 2.4 gives a bob about every 2.6 seconds, and the differing speeds keep
    // bob, sway and glow out of step.
    const wave = (speed: number) => (working ? Math.sin(speed * seconds) : 0);
    const [x, y, z] = node.position;
    // A newcomer sinks into place from 0.85 above its spot; halfway in it is still 0.425 too high.
    // The bob adds at most 0.035 either way.
    figure.current.position.set(x, y + wave(2.4) * 0.035 + (1 - enter) * 0.85, z);
    figure.current.rotation.y = wave(1.1) * 0.08;
    // The glow's opacity is set here and not in the JSX, so a render doesn't overwrite it. At work
    // it swings between 0.13 and 0.27, at rest it stays at 0.04, both scaled by the entrance.
    glow.current.opacity = (working ? 0.2 + wave(3.2) * 0.07 : 0.04) * enter;
  });

  // Scene events also go on to ancestors and to objects behind the one hit; stopping them lets a
  // click select just the nearest figure.
  const select = (event: ThreeEvent<MouseEvent>) => {
    event.stopPropagation();
    onSelect(node.id);
  };
  // Built in every render, even for a figure that isn't there yet, because useCursor is a hook and
  // can't be called conditionally.
  const handlers = {
    ...useCursor('pointer'),
    onClick: select,
    onPointerDown: (event: ThreeEvent<PointerEvent>) => event.stopPropagation(),
  };
  // Hiding a group doesn't take it out of raycasting, so the handlers are left off too; otherwise
  // an unseen figure could take clicks.
  const isThere = enter > MIN_ENTER;
  // The scale runs from 0.06 to 1 times the node's own, so halfway in it is 0.53. Position and
  // rotation are left to the frame callback.
  return (
    <group
      ref={figure}
      name={`agent:${node.label}`}
      visible={isThere}
      scale={node.scale * (0.06 + 0.94 * enter)}
      {...(isThere && handlers)}
    >
      <mesh position-y={0.52} renderOrder={0.5}>
        <sphereGeometry args={[0.62, 24, 16]} />
        <meshStandardMaterial
          ref={glow}
          color={color}
          emissive={color}
          emissiveIntensity={working ? 0.9 : 0.12}
          transparent
          depthWrite={false}
        />
      </mesh>
      <mesh position-y={0.012} rotation={FLAT}>
        <circleGeometry args={[0.22, 24]} />
        <meshBasicMaterial color={palette.shadow} transparent opacity={palette.shadowOpacity} depthWrite={false} />
      </mesh>
      {selected && (
        <mesh position-y={0.028} rotation={FLAT}>
          <ringGeometry args={[0.28, 0.36, 32]} />
          <meshBasicMaterial color={color} transparent opacity={0.95} depthWrite={false} />
        </mesh>
      )}
      <Robot color={color} opacity={opacity} working={working} />
      {node.role === 'orchestrator' && (
        <mesh position-y={0.96} rotation={FLAT}>
          <torusGeometry args={[0.28, 0.016, 8, 32]} />
          <meshStandardMaterial color={color} emissive={color} emissiveIntensity={0.8} />
        </mesh>
      )}
      {node.visualStatus === 'error' && (
        <mesh position={[0.16, 0.96, 0.08]} rotation-z={-0.7}>
          <boxGeometry args={[0.26, 0.025, 0.025]} />
          <meshStandardMaterial color={palette.error} emissive={palette.error} emissiveIntensity={0.85} />
        </mesh>
      )}
      <group position-y={isDead ? 1.26 : 1.42}>
        <SceneLabel size={0.15} color={dim ? palette.textDim : palette.text} side="above">
          {`@${node.label}`}
        </SceneLabel>
        <SceneLabel size={0.11} color={color} side="below">
          {node.visualStatus}
        </SceneLabel>
      </group>
    </group>
  );
});

interface BodyLook {
  color: string;
  opacity: number;
  working: boolean;
}

function Robot(look: BodyLook) {
  const { color, opacity, working } = look;
  const { eyes } = useScenePalette();
  // A plain function that returns elements, so the five calls need no keys. `length` leaves out
  // the round caps: a leg of 0.2 with radius 0.035 is 0.27 high and, centred at 0.2, spans 0.065
  // to 0.335.
  const capsule = (radius: number, length: number, x: number, y: number, tilt = 0) => (
    <mesh position={[x, y, 0]} rotation-z={tilt}>
      <capsuleGeometry args={[radius, length, 4, 12]} />
      <BodyMaterial {...look} />
    </mesh>
  );
  // From the legs up to the antenna. Only the arm at x = -0.2 depends on `working`: it moves up
  // from 0.52 to 0.66 and tilts further. Neighbouring parts overlap a little, as the antenna's
  // rod, from 0.94 to 1.1, does with the head and the ball on top, so no gaps show.
  return (
    <>
      {capsule(0.035, 0.2, -0.065, 0.2)}
      {capsule(0.035, 0.2, 0.065, 0.2)}
      {capsule(0.125, 0.26, 0, 0.52)}
      {capsule(0.028, 0.22, -0.2, working ? 0.66 : 0.52, working ? 0.9 : 0.36)}
      {capsule(0.028, 0.22, 0.2, 0.52, -0.36)}
      <mesh position-y={0.84}>
        <sphereGeometry args={[0.125, 16, 12]} />
        <BodyMaterial {...look} />
      </mesh>
      {[-0.04, 0.04].map((x) => (
        <mesh key={x} position={[x, 0.86, 0.1]}>
          <sphereGeometry args={[0.018, 8, 6]} />
          <meshStandardMaterial color={eyes} />
        </mesh>
      ))}
      <mesh position-y={1.02}>
        <cylinderGeometry args={[0.012, 0.012, 0.16, 6]} />
        <BodyMaterial {...look} />
      </mesh>
      <mesh position-y={1.12}>
        <sphereGeometry args={[0.038, 10, 8]} />
        <meshStandardMaterial
          color={color}
          emissive={color}
          emissiveIntensity={working ? 1.5 : 0.35}
          transparent
          opacity={opacity}
        />
      </mesh>
    </>
  );
}

/**
 * Emissive light adds to the scene's own, so the light theme, with its brighter ambient, gets
 * lower values. The keys must match the palette's `theme`.
 */
const BODY_GLOW = { dark: { working: 0.5, resting: 0.16 }, light: { working: 0.28, resting: 0.06 } };

/**
 * Each mesh gets its own material with the same look. `transparent` stays on even at full opacity,
 * so an entrance changes just a number.
 */
function BodyMaterial({ color, opacity, working }: BodyLook) {
  const glow = BODY_GLOW[useScenePalette().theme];
  return (
    <meshStandardMaterial
      color={color}
      emissive={color}
      emissiveIntensity={working ? glow.working : glow.resting}
      metalness={0.16}
      roughness={0.42}
      transparent
      opacity={opacity}
    />
  );
}
