/*
 * Shows the sections of a swarm as a tab bar with one panel beneath it. The parent holds the
 * active tab and hears of changes through onTabChange, and the panel picks the matching section
 * and hands it its part of the snapshot. Figures on the tabs come from the shared counts, but the
 * sections get the full lists, so the Tasks tab may say 5 while its section receives cancelled
 * tasks as well.
 */
import type { Ref } from 'react';
import type { SwarmSnapshot } from '../../../../common/swarms';
import { type TabItem, Tabs } from '../../../kit/tabs';
import { SwarmActivity } from '../tabs/swarm-activity';
import { SwarmAgents } from '../tabs/swarm-agents';
import { SwarmArtifacts } from '../tabs/swarm-artifacts';
import { SwarmBoard } from '../tabs/swarm-board';
import { SwarmHypotheses } from '../tabs/swarm-hypotheses';
import { SwarmLedger } from '../tabs/swarm-ledger';
import { SwarmMemory } from '../tabs/swarm-memory';
import { SwarmTasks } from '../tabs/swarm-tasks';
import type { SwarmCounts } from './swarm-counts';

/**
 * Each id appears both in the tab list and in a condition of the panel. One that is added needs
 * both, or its tab opens an empty panel.
 */
export type SwarmTab = 'board' | 'agents' | 'tasks' | 'hypotheses' | 'ledger' | 'artifacts' | 'memory' | 'activity';

interface Props {
  /**
   * Goes on the element around both the tab bar and the panel, so the parent can reach them as
   * one.
   */
  ref: Ref<HTMLDivElement>;
  snapshot: SwarmSnapshot;
  counts: SwarmCounts;
  tab: SwarmTab;
  onTabChange: (tab: SwarmTab) => void;
  canPost: boolean;
  onPosted: () => void;
}

export function SwarmTabs(props: Props) {
  const { ref, snapshot, counts, tab, onTabChange, canPost, onPosted } = props;
  const { swarm, agents, tasks } = snapshot;
  // Memory is offered just to swarms with an orgId, and the panel repeats that check because
  // SwarmMemory needs the id. The "as const" keeps 'memory' a literal type that fits SwarmTab.
  const tabs: TabItem<SwarmTab>[] = [
    { id: 'board', label: 'Board', count: counts.posts },
    { id: 'agents', label: 'Agents', count: counts.agents },
    { id: 'tasks', label: 'Tasks', count: counts.tasks },
    { id: 'hypotheses', label: 'Hypotheses', count: counts.hypotheses },
    { id: 'ledger', label: 'Ledger' },
    { id: 'artifacts', label: 'Artifacts', count: counts.artifacts },
    ...(swarm.orgId ? [{ id: 'memory', label: 'Memory' } as const] : []),
    { id: 'activity', label: 'Activity' },
  ];
  // The key on the panel makes React build it anew for each tab, so state inside a section is lost
  // on leaving it.
  return (
    <div ref={ref} className="@max-2xl:[&_[role=tab]]:gap-1 @max-2xl:[--tab-space:4px] @max-2xl:[&_[role=tab]]:text-sm">
      <Tabs label="Swarm sections" tabs={tabs} active={tab} onChange={onTabChange} showZero />
      {/* High enough that a short tab doesn't pull the tab bar from under the pointer. */}
      <div key={tab} data-whole role="tabpanel" className="min-h-[60vh] pt-3 @3xl:pt-4">
        {tab === 'board' && (
          <SwarmBoard swarmId={swarm.id} posts={snapshot.posts} agents={agents} canPost={canPost} onPosted={onPosted} />
        )}
        {tab === 'agents' && <SwarmAgents swarmId={swarm.id} agents={agents} tasks={tasks} />}
        {tab === 'tasks' && <SwarmTasks tasks={tasks} agents={agents} />}
        {tab === 'hypotheses' && (
          <SwarmHypotheses hypotheses={snapshot.hypotheses} critiques={snapshot.critiques} agents={agents} />
        )}
        {tab === 'ledger' && <SwarmLedger ledger={snapshot.ledger} />}
        {tab === 'artifacts' && <SwarmArtifacts swarmId={swarm.id} artifacts={snapshot.artifacts} agents={agents} />}
        {tab === 'memory' && swarm.orgId && (
          <SwarmMemory orgId={swarm.orgId} swarmId={swarm.id} repoUrl={swarm.repoUrl} />
        )}
        {tab === 'activity' && <SwarmActivity events={snapshot.events} agents={agents} />}
      </div>
    </div>
  );
}
