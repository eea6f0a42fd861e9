/*
 * Joins the 3-D scene to the replay and lays the info card and controls over it. The agents give
 * the replay its cast, the replay's point in time decides which graph is built, and the scene
 * draws that graph. Offsets of dragged planes are held here and not in the scene, so they outlast
 * a change of graph and can be cleared by a reset. Selection belongs to the parent, and both
 * clicks and replay steps report to it through the same callback.
 */
import { LayoutGrid, type LucideIcon, Pause, Play, RotateCcw } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useCallback, useMemo, useState } from 'react';
import { SWARM_ROLES, type SwarmAgent, type SwarmRole, type SwarmTask } from '../../../../common/swarms';
import { Button } from '../../../kit/button';
import { dynamic } from '../../../kit/dynamic';
import { PageLoading } from '../../../kit/page-loading';
import { cn } from '../../../lib/cn';
import { type ResolvedTheme, useTheme } from '../../../state/theme';
import { agentActivity } from '../model/swarm-formats';
import { FLOATING_PANEL, RoleName } from '../model/swarm-marks';
import { ROLE_META } from '../model/swarm-meta';
import { roleHex, SCENE_PALETTES } from './palettes';
import { type CastMember, FLIGHT_MS, scrubberMax, scrubberValue } from './replay';
import { type Vec3, ZERO_VEC } from './space';
import { type Replay, useReplay } from './use-replay';
import { buildSwarmVisualGraph, replayCast } from './visual-graph';

/**
 * Loaded on first use, so the 3-D code is not part of what this module imports up front.
 */
const SwarmVisualizerScene = dynamic(async () => (await import('./scene/swarm-scene')).SwarmVisualizerScene, {
  loading: () => <PageLoading>Loading 3D scene…</PageLoading>,
});

interface Props {
  agents: SwarmAgent[];
  tasks: SwarmTask[];
  selectedId: string | null;
  onSelect: (id: string | null) => void;
  showRetired: boolean;
  onExitScene: () => void;
  /** Floats over the scene, in the room that the controls leave. */
  children?: ReactNode;
}

/** The team in 3-D with its replay. It fills its parent. */
export function SwarmVisualizer({ agents, tasks, selectedId, onSelect, showRetired, onExitScene, children }: Props) {
  const theme = useTheme().resolvedTheme;
  // Memoised together with the graph below, since the replay and the scene work from these on many
  // renders in a row.
  const cast = useMemo(() => replayCast(agents, showRetired), [agents, showRetired]);
  const replay = useReplay(cast, onSelect);
  const { asOf, playing, revealingId } = replay;
  // The reveal's progress is deliberately not an input. Its many small steps then keep the same
  // graph object, and whatever the scene derives from the graph is not computed again.
  const graph = useMemo(
    () => buildSwarmVisualGraph({ agents, tasks, includeRetired: showRetired, asOf }),
    [agents, tasks, showRetired, asOf],
  );
  const [floorOffsets, setFloorOffsets] = useState<Partial<Record<SwarmRole, Vec3>>>({});
  const [workOffset, setWorkOffset] = useState(ZERO_VEC);
  // Used as the scene's key: a new number mounts a fresh scene.
  const [resets, setResets] = useState(0);
  // Works on the latest offsets through the updater, so it needs no dependencies and a drag of one
  // floor keeps the offsets of the others.
  const onFloorOffset = useCallback(
    (role: SwarmRole, offset: Vec3) => setFloorOffsets((offsets) => ({ ...offsets, [role]: offset })),
    [],
  );
  // Clears the replay, the offsets and the selection held out here. The clicked focus lives inside
  // the scene, and only the new key drops that; it also makes the floors play their entrance
  // again.
  const reset = () => {
    replay.reset();
    setFloorOffsets({});
    setWorkOffset(ZERO_VEC);
    setResets(resets + 1);
    onSelect(null);
  };

  // Left undefined during a replay, which hides the activity line while agents are being
  // introduced.
  const selected = playing ? undefined : agents.find(({ id }) => id === selectedId);
  // Read from the graph and not from the agents, so it is undefined when the selected agent is not
  // in the graph at this point of the replay.
  const taskTitle = graph.agents.find(({ id }) => id === selectedId)?.taskTitle;
  // After a pause, a click on another figure is about that figure.
  const named = selected ?? agents.find(({ id }) => id === (revealingId ?? selectedId));
  return (
    <div className="absolute inset-0" style={{ background: SCENE_PALETTES[theme].background }}>
      <SwarmVisualizerScene
        key={resets}
        graph={graph}
        selectedId={selectedId}
        onSelect={onSelect}
        floorOffsets={floorOffsets}
        workOffset={workOffset}
        onFloorOffset={onFloorOffset}
        onWorkOffset={setWorkOffset}
        playFocusId={playing ? replay.focusAgentId : null}
        revealingId={revealingId}
        reveal={replay.reveal}
        playing={playing}
        flightMs={playing ? replay.flightMs : FLIGHT_MS}
        theme={theme}
      />
      <div className="pointer-events-none absolute inset-0 flex flex-col gap-3 p-3">
        <div className="flex min-h-0 flex-1 items-start justify-between gap-3">{children}</div>
        <div className="flex flex-wrap items-end justify-between gap-2">
          <InfoCard
            agent={named}
            isIntroducing={playing && revealingId !== null}
            activity={selected && agentActivity(selected, taskTitle)}
            theme={theme}
          />
          <fieldset aria-label="Scene controls" className={cn(FLOATING_PANEL, 'flex items-center gap-1 p-1')}>
            <SceneButton icon={LayoutGrid} onClick={onExitScene}>
              Cards
            </SceneButton>
            {cast.length >= 2 && <ReplayControls replay={replay} cast={cast} />}
            <SceneButton icon={RotateCcw} onClick={reset}>
              Reset
            </SceneButton>
          </fieldset>
        </div>
      </div>
    </div>
  );
}

interface InfoCardProps {
  agent?: SwarmAgent;
  isIntroducing: boolean;
  activity?: string;
  theme: ResolvedTheme;
}

/**
 * Names the agent in question, or explains the controls when there is none. The legend of roles
 * below shows in both cases and takes its colours from the theme, as the scene does.
 */
function InfoCard({ agent, isIntroducing, activity, theme }: InfoCardProps) {
  return (
    <section aria-label="Scene info" className={cn(FLOATING_PANEL, 'max-w-96 flex-1 basis-44 px-3 py-2.5')}>
      {agent ? (
        <p className="truncate text-ui">
          {isIntroducing && <span className="text-muted">Introducing </span>}
          <span className="font-medium text-ink">@{agent.label}</span> <RoleName of={agent.role} />
        </p>
      ) : (
        <p className="text-sm text-muted">
          Click a plane to focus it, drag to pull it away. Play walks through each spawn.
        </p>
      )}
      {activity && <p className="line-clamp-2 text-sm text-muted">{activity}</p>}
      <ul className="mt-2 flex flex-wrap gap-x-3 gap-y-0.5 text-2xs text-muted">
        {SWARM_ROLES.map((role) => (
          <li key={role} className="flex items-center gap-1">
            <span aria-hidden className="size-1.5 rounded-full" style={{ background: roleHex(role, theme) }} />
            {ROLE_META[role].label}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Play button and slider for one replay. The slider is fully controlled: its position is computed
 * from the replay's state, and dragging it only asks the replay to scrub.
 */
function ReplayControls({ replay, cast }: { replay: Replay; cast: CastMember[] }) {
  const value = scrubberValue(replay, cast);
  // The knob rests on whole agents, so the browser's own small step back would never leave one.
  const stepBack = (event: KeyboardEvent) => {
    // Other keys stay with the browser and reach the replay through the change event.
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowDown') return;
    // Stops the browser's own step, which would otherwise scrub a second time for the same key
    // press.
    event.preventDefault();
    // Rounding up first makes a position between two agents count as the later one: both 3 and 2.4
    // ask for 1. Near the left end the number turns negative, so scrubbing has to accept values
    // below 0.
    replay.scrub(Math.ceil(value) - 2);
  };
  return (
    <>
      <SceneButton icon={replay.playing ? Pause : Play} active={replay.playing} onClick={replay.toggle}>
        {replay.playing ? 'Pause' : 'Play'}
      </SceneButton>
      <label className="flex items-center gap-2 px-1.5 text-xs text-muted">
        Replay
        <input
          type="range"
          min={0}
          max={scrubberMax(cast)}
          step={0.01}
          value={value}
          onChange={(event) => replay.scrub(Number(event.target.value))}
          onKeyDown={stepBack}
          className="h-7 w-20 accent-inverse @3xl:w-40"
        />
      </label>
    </>
  );
}

/**
 * Only the active flag is taken out, as it picks the variant. Icon, click handler and text pass on
 * to the button unchanged.
 */
function SceneButton(props: { icon: LucideIcon; active?: boolean; onClick: () => void; children: string }) {
  const { active, ...button } = props;
  return <Button size="sm" variant={active ? 'primary' : 'ghost'} className="min-w-17" {...button} />;
}
