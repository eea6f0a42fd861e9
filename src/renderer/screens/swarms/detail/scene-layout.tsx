import { type ReactNode, useState } from 'react';
import type { SwarmSnapshot } from '../../../../common/swarms';
import { cn } from '../../../lib/cn';
import { Link } from '../../../navigation/router';
import { FLOATING_PANEL, StatusPill } from '../model/swarm-marks';
import { AgentDrawer } from '../tabs/agent-drawer';
import { SwarmVisualizer } from '../visual/swarm-visualizer';

interface Props {
  snapshot: SwarmSnapshot;
  errors: ReactNode;
  onExit: () => void;
}

/** The 3-D view over the whole page, with a small header and the chosen agent's drawer floating over it. */
export function SceneLayout({ snapshot: { swarm, agents, tasks }, errors, onExit }: Props) {
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const selected = agents.find(({ id }) => id === selectedId);
  return (
    <SwarmVisualizer
      agents={agents}
      tasks={tasks}
      selectedId={selectedId}
      onSelect={setSelectedId}
      showRetired
      onExitScene={onExit}
    >
      <div className="flex min-w-0 flex-col items-start gap-2">
        <header className={cn(FLOATING_PANEL, 'flex h-10 max-w-full items-center gap-3 px-3')}>
          <Link href="/swarms" className="shrink-0 text-ui text-muted hover:text-ink">
            ← Swarms
          </Link>
          <StatusPill status={swarm.status} />
          <h1 dir="auto" className="truncate font-medium text-ink">
            {swarm.title}
          </h1>
        </header>
        <div className="pointer-events-auto flex flex-col gap-2 rounded-md bg-raised">{errors}</div>
      </div>
      {selected && <AgentDrawer floating swarmId={swarm.id} agent={selected} onClose={() => setSelectedId(null)} />}
    </SwarmVisualizer>
  );
}
