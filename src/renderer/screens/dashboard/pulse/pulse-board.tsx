import { LayoutGrid } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import type { RoomListItem } from '../../../../common/rooms';
import { ButtonLink } from '../../../kit/button-link';
import { PageGrid } from '../../../kit/page-grid';
import { PageHeader } from '../../../kit/page-header';
import { Segmented } from '../../../kit/segmented';
import { StatCard } from '../../../kit/stat-card';
import { counted } from '../../../lib/counted';
import { useChoice } from '../../../lib/use-choice';
import { AvailablePeople, SessionCluster } from './floor-cards';
import { buildPulseFloor, filterClusters, type PulseFilter, type PulsePerson } from './pulse-floor';
import { PulseRail } from './pulse-rail';

const FILTERS = [
  { value: 'all', label: 'Everyone' },
  { value: 'working', label: 'Working' },
  { value: 'needs', label: 'Needs you' },
  { value: 'available', label: 'Available' },
] as const;

const NOBODY: Record<PulseFilter, string> = {
  all: 'No one is in this workspace yet.',
  working: 'No one is mid-run.',
  needs: 'Nothing needs you right now.',
  available: 'Everyone on the floor is on an agent.',
};

const warningAboveZero = (count: number) => (count > 0 ? 'var(--color-warning-text)' : undefined);

interface Props {
  rooms: RoomListItem[];
  people?: PulsePerson[];
  /** What went wrong, under the title. */
  failure: ReactNode;
}

export function PulseBoard({ rooms, people, failure }: Props) {
  const floor = useMemo(() => buildPulseFloor(rooms, people), [rooms, people]);
  const [filter, setFilter] = useChoice<PulseFilter>('filter', 'all');
  const [chosenId, setChosenId] = useState<string | null>(null);
  const { stats, available } = floor;
  const clusters = useMemo(
    () => filterClusters(chosenId ? floor.clusters.filter(({ id }) => id === chosenId) : floor.clusters, filter),
    [floor, chosenId, filter],
  );
  const showsAvailable = (filter === 'all' || filter === 'available') && available.length > 0;
  const sessions = stats.liveSessions > 0 ? ` · ${counted(stats.liveSessions, 'live session')}` : '';
  return (
    <>
      <PageHeader
        title="Pulse"
        description={counted(stats.people, 'person', 'people') + sessions}
        actions={
          <>
            <Segmented label="Pulse filter" options={FILTERS} value={filter} onChange={setFilter} />
            <ButtonLink href="/wall" icon={LayoutGrid}>
              Open wall
            </ButtonLink>
          </>
        }
      />
      {failure}
      <div className="mb-6 grid grid-cols-3 gap-3">
        <StatCard
          label="Needs you"
          value={stats.needsYou}
          hint="Sessions waiting on a human"
          accent={warningAboveZero(stats.needsYou)}
        />
        <StatCard label="Available" value={stats.available} hint="In a room, not on a live agent" />
        <StatCard
          label="Load"
          value={stats.load}
          hint="People on two or more live agents"
          accent={warningAboveZero(stats.load)}
        />
      </div>
      <div className="flex flex-col gap-4 @4xl:flex-row @4xl:items-start">
        <div className="min-w-0 flex-1 rounded-xl border border-line bg-[radial-gradient(var(--color-line)_1px,transparent_1px)] bg-size-[16px_16px] px-3 pt-3">
          <PageGrid
            items={clusters}
            minWidth={340}
            maxColumns={clusters.length > 1 ? 2 : 1}
            itemHeight={176}
            drawnAtOnce={2}
          >
            {(cluster) => <SessionCluster key={cluster.id} cluster={cluster} />}
          </PageGrid>
          {showsAvailable && <AvailablePeople people={available} />}
          {clusters.length === 0 && !showsAvailable && (
            <p className="pt-14 pb-17 text-center text-muted">{NOBODY[filter]}</p>
          )}
        </div>
        <PulseRail floor={floor} selectedId={chosenId} onSelect={setChosenId} />
      </div>
    </>
  );
}
