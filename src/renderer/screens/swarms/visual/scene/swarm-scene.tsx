/*
 * Puts the floors, agents, work board, cables and camera into one canvas. Positions come from the
 * graph, and the dragged offsets from the parent, which gets each new offset back through
 * callbacks and passes it down again. The only state kept here is the focus set by clicks, and a
 * replay's focus takes precedence over it. All draggable planes and the camera rig share one orbit
 * ref, so that one drag at a time has the pointer. With frames drawn on demand, a small component
 * inside the canvas requests those that the idle motion needs.
 */
import { Canvas, useThree } from '@react-three/fiber';
import { memo, useEffect, useMemo, useRef, useState } from 'react';
import type { SwarmRole } from '../../../../../common/swarms';
import { useOnView } from '../../../../lib/on-view';
import { prefersStillness, stepInView } from '../../../../lib/slow-clock';
import type { ResolvedTheme } from '../../../../state/theme';
import { SCENE_PALETTES, ScenePaletteContext, useScenePalette } from '../palettes';
import { addVec, type Vec3, ZERO_VEC } from '../space';
import type { SwarmVisualGraph } from '../visual-graph';
import { AgentFigure } from './agent-figure';
import { CameraRig, type Orbit } from './camera-rig';
import { DraggablePlane } from './draggable-plane';
import { RoleFloor } from './role-floor';
import { afterFloorClick, boardFocus, CAMERA_POS, DEFAULT_ZOOM, floorFocus, type SceneFocus } from './scene-focus';
import { StringCable } from './string-cable';
import { WorkBoard, WorkChip } from './work-board';

/**
 * Both objects live outside the component so that a render hands the canvas the same ones again.
 */
const CAMERA = { position: CAMERA_POS, zoom: DEFAULT_ZOOM, near: 0.1, far: 400 };
const RENDERER = { antialias: true, alpha: false };

interface Props {
  graph: SwarmVisualGraph;
  selectedId: string | null;
  onSelect: (id: string | null) => void;
  floorOffsets: Partial<Record<SwarmRole, Vec3>>;
  workOffset: Vec3;
  onFloorOffset: (role: SwarmRole, offset: Vec3) => void;
  onWorkOffset: (offset: Vec3) => void;
  playFocusId: string | null;
  revealingId: string | null;
  reveal: number;
  playing: boolean;
  flightMs: number;
  theme: ResolvedTheme;
}

/**
 * The focus on the floor of the agent that the replay shows, or null without such an agent. If the
 * graph has no floor for the role, the agent's own position stands in as the centre. The agent's
 * id as key makes two agents on one floor count as separate flights, while a moved floor alone
 * starts none.
 */
function replayFocus({ graph, playFocusId, floorOffsets }: Props): SceneFocus | null {
  const agent = graph.agents.find(({ id }) => id === playFocusId);
  if (!agent) return null;
  const floor = graph.floors.find(({ role }) => role === agent.role) ?? { role: agent.role, center: agent.position };
  return { ...floorFocus(floor, floorOffsets[agent.role] ?? ZERO_VEC), key: agent.id };
}

/** Frames are drawn on demand: whatever moves asks for the next one, so a scene at rest costs nothing. */
export function SwarmVisualizerScene(props: Props) {
  const { graph, selectedId, onSelect, floorOffsets, workOffset, revealingId, reveal, playing } = props;
  const onView = useOnView();
  // A ref, since a drag changes it outside of rendering and its readers need the current value at
  // once.
  const orbit = useRef<Orbit>({ controls: null, isDragging: false });
  const [clickFocus, setClickFocus] = useState<SceneFocus | null>(null);
  // The clicked focus stays in state during a replay, so it applies again as soon as the replay
  // names no agent.
  const focus = replayFocus(props) ?? clickFocus;
  // Two separate reasons to dim: a replay is revealing another agent, or another agent is
  // selected. With nothing revealed and nothing selected, no figure is dim.
  const isDim = (id: string) =>
    (playing && revealingId !== null && revealingId !== id) || (selectedId !== null && selectedId !== id);
  // Missed double clicks and right clicks arrive here too, and only a plain click may clear the
  // selection. During a replay the selection belongs to the replay.
  const onMissed = (event: MouseEvent) => {
    if (playing || event.type !== 'click') return;
    onSelect(null);
    setClickFocus(null);
  };

  return (
    <Canvas
      orthographic
      flat
      camera={CAMERA}
      gl={RENDERER}
      dpr={[1, 2]}
      frameloop={onView ? 'demand' : 'never'}
      onPointerMissed={onMissed}
      role="img"
      aria-label="The swarm’s agents in 3D"
    >
      <ScenePaletteContext value={SCENE_PALETTES[props.theme]}>
        <Surroundings />
        {graph.floors.map((floor) => {
          // The offset moves the whole group, so the floor and its agents keep the positions that
          // the graph gave them.
          const offset = floorOffsets[floor.role] ?? ZERO_VEC;
          return (
            <DraggablePlane
              key={floor.role}
              orbit={orbit}
              offset={offset}
              onOffset={(next) => props.onFloorOffset(floor.role, next)}
              onActivate={() => playing || setClickFocus((held) => afterFloorClick(held, floorFocus(floor, offset)))}
            >
              <RoleFloor floor={floor} focused={focus?.role === floor.role} />
              {graph.agents
                .filter(({ role }) => role === floor.role)
                .map((node) => (
                  <AgentFigure
                    key={node.id}
                    node={node}
                    selected={node.id === selectedId}
                    dim={isDim(node.id)}
                    enter={node.id === revealingId ? reveal : 1}
                    onSelect={onSelect}
                  />
                ))}
            </DraggablePlane>
          );
        })}
        <DraggablePlane
          orbit={orbit}
          offset={workOffset}
          onOffset={props.onWorkOffset}
          onActivate={() => playing || setClickFocus(boardFocus(workOffset))}
        >
          {graph.work.length > 0 && <WorkBoard count={graph.work.length} />}
          {graph.work.map((node) => (
            <WorkChip key={node.id} node={node} active={selectedId !== null && node.ownerAgentId === selectedId} />
          ))}
        </DraggablePlane>
        <Cables {...props} />
        <CameraRig focus={focus} orbit={orbit} flightMs={props.flightMs} locked={playing} />
        {onView && <Frames graph={graph} />}
      </ScenePaletteContext>
    </Canvas>
  );
}

/**
 * Without props, the memo leaves only a change of palette to render this again, not the steps of a
 * reveal.
 */
const Surroundings = memo(function Surroundings() {
  const palette = useScenePalette();
  return (
    <>
      <color attach="background" args={[palette.background]} />
      <ambientLight intensity={palette.ambient} />
      <hemisphereLight color={palette.hemiSky} groundColor={palette.hemiGround} intensity={0.45} />
      <directionalLight position={[10, 16, 8]} intensity={1.15} />
      <directionalLight position={[-8, 6, -6]} intensity={0.28} color="#8ec5ff" />
      <pointLight position={[0, 7, -3]} intensity={0.7} color="#f0c674" distance={24} />
      <gridHelper position={[0, -3.4, 1]} args={[80, 80, palette.gridMain, palette.gridSub]} />
    </>
  );
});

/**
 * Cables join figures on separately dragged planes, so they stand outside those groups and work in
 * world positions. An edge is left out while one of its ends is not in the graph.
 */
function Cables({ graph, floorOffsets, workOffset, selectedId, revealingId, reveal }: Props) {
  const palette = useScenePalette();
  // Repeats the shift that the groups apply to their children: an agent at [1, 0, 2] on a floor
  // dragged by [3, 0, 0] has its cable at [4, 0, 2]. The memo keeps the maps while only the reveal
  // or the selection changes.
  const world = useMemo(() => {
    const agents = graph.agents.map(({ id, role, position }): [string, Vec3] => [
      id,
      addVec(position, floorOffsets[role] ?? ZERO_VEC),
    ]);
    const chips = graph.work.map(({ id, position }): [string, Vec3] => [id, addVec(position, workOffset)]);
    return { agents: new Map(agents), chips: new Map(chips) };
  }, [graph, floorOffsets, workOffset]);

  return graph.edges.map(({ id, type, from, to }) => {
    const agent = graph.agents.find((node) => node.id === from);
    // The type of the edge decides where its target is looked up: a spawn leads to another agent,
    // other edges to a chip.
    const end = (type === 'spawn' ? world.agents : world.chips).get(to);
    if (!agent || !end) return null;
    // Serves both uses below: a cable stays bright if either end is selected, and fades in with
    // the agent being revealed at either end. A null id touches nothing.
    const touches = (agentId: string | null) => agentId === from || agentId === to;
    return (
      <StringCable
        key={id}
        from={world.agents.get(from)!}
        to={end}
        type={type}
        color={type === 'spawn' ? palette.spawnCable : palette.role(agent.role)}
        dim={selectedId !== null && !touches(selectedId)}
        fromScale={agent.scale}
        appear={touches(revealingId) ? reveal : 1}
      />
    );
  });
}

/** What two display frames may take before the figures' idle motion slows down. */
const SMOOTH_MS = 50;
/**
 * The pause is this many times the excess over the smooth limit.
 */
const REST_FACTOR = 3;

/** Without a graphics card a large scene takes long to draw. Then ticks are left out, so that the page stays usable. */
function paced(drawFrame: () => void): (now: number) => void {
  let restUntil = 0;
  return (now) => {
    if (now < restUntil) return;
    // Blocks further ticks until this frame has been measured, or slow frames would pile up
    // requests.
    restUntil = Number.POSITIVE_INFINITY;
    drawFrame();
    const rest = () => {
      const drawnAt = performance.now();
      // A frame finished 150 ms after its tick is 100 ms over, so ticks are skipped for the next
      // 300 ms. One that took 32 ms gives a time already past, and the next tick draws.
      restUntil = drawnAt + (drawnAt - now - SMOOTH_MS) * REST_FACTOR;
    };
    // The first callback still runs before the requested frame is on screen. The second can only
    // come once the browser has got through that frame, so its delay includes the drawing.
    requestAnimationFrame(() => requestAnimationFrame(rest));
  };
}

/** Asks for a frame as the scene comes on view or its graph changes, and for the frames of the figures at work. */
function Frames({ graph }: { graph: SwarmVisualGraph }) {
  const canvas = useThree((state) => state.gl.domElement);
  const invalidate = useThree((state) => state.invalidate);
  // The graph is a dependency because a changed one needs a new frame and may change whether
  // anyone is working. The value returned by the stepper serves as the effect's cleanup, which
  // ends the old ticks before new ones start.
  useEffect(() => {
    invalidate();
    const isAnyAtWork = graph.agents.some(({ visualStatus }) => visualStatus === 'working');
    if (isAnyAtWork && !prefersStillness()) return stepInView(canvas, paced(invalidate));
  }, [graph, canvas, invalidate]);
  return null;
}
