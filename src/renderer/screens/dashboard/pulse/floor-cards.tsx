import { Users } from 'lucide-react';
import { memo } from 'react';
import { GhostRows } from '../../../kit/ghost-rows';
import { PageGrid } from '../../../kit/page-grid';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { isEqual } from '../../../lib/keep-unchanged';
import { Link } from '../../../navigation/router';
import { BackendMark, SeatFace } from '../faces';
import { firstName } from '../labels';
import type { PulseCluster, PulseMember } from './pulse-floor';

const CARD = 'rounded-lg border border-line bg-surface px-3';
const CARD_HEADER = 'flex h-11 items-center justify-between gap-3 px-1';

function stateOf({ needsYou, workingCount }: PulseCluster): [label: string, tone: string] {
  if (needsYou) return ['Needs you', 'text-warning-text'];
  return workingCount > 0 ? [`${workingCount} working`, 'text-success-text'] : ['Idle', 'text-faint'];
}

/** Every answer builds the floor anew, so its parts are compared by what they say. */
export const SessionCluster = memo(function SessionCluster({ cluster }: { cluster: PulseCluster }) {
  const [label, tone] = stateOf(cluster);
  return (
    <section data-session={cluster.id} aria-label={cluster.roomName} className={cn(CARD, 'pb-3')}>
      <header className={CARD_HEADER}>
        <Link href={cluster.href} dir="auto" className="truncate rounded-sm font-medium text-ink hover:underline">
          {cluster.roomName}
        </Link>
        <span className={cn('shrink-0 text-sm tabular-nums', tone)}>{label}</span>
      </header>
      {cluster.members.length === 0 ? (
        <GhostRows icon={Users} rows={2} compact />
      ) : (
        <div className="flex flex-wrap justify-center gap-1">
          {cluster.members.map((member) => (
            <PresenceNode key={member.id} member={member} />
          ))}
        </div>
      )}
    </section>
  );
}, isEqual);

export const AvailablePeople = ({ people }: { people: PulseMember[] }) => (
  <section aria-label="Available" className={cn(CARD, 'mb-3')}>
    <header className={CARD_HEADER}>
      <h2 className="font-medium text-ink">Available</h2>
      <span className="text-sm text-muted tabular-nums">{counted(people.length, 'person', 'people')}</span>
    </header>
    <PageGrid items={people} minWidth={156} itemHeight={118}>
      {(member) => <PresenceNode key={member.id} member={member} />}
    </PageGrid>
  </section>
);

function textsOf({ name, userId, agentLabel, focus, working, href }: PulseMember) {
  if (!working) return { title: `${name} · available`, text: href ? 'In session' : 'Available' };
  // A seat without a person goes by its agent's label already.
  const label = userId && agentLabel;
  return {
    title: name + (label ? ` · ${label}` : '') + (focus ? `\n${focus}` : ''),
    text: focus || label || 'Working',
  };
}

const PresenceNode = memo(function PresenceNode({ member }: { member: PulseMember }) {
  const { name, userId, backend, working, needsYou, href } = member;
  const { title, text } = textsOf(member);
  const look = 'flex max-w-60 min-w-0 grow basis-39 flex-col items-center rounded-md p-2 text-center';
  const content = (
    <>
      {working ? (
        <span className="relative flex">
          <SeatFace
            person={member}
            size={56}
            className={cn('ring-2 ring-offset-2 ring-offset-surface', needsYou ? 'ring-warning' : 'ring-success')}
          />
          {backend && <BackendMark backend={backend} size={15} className="absolute -right-2 -bottom-1" />}
        </span>
      ) : (
        <span className="flex size-14 items-center justify-center rounded-full border border-dashed border-line-strong opacity-70">
          <SeatFace person={member} size={40} />
        </span>
      )}
      <bdi className="mt-2 max-w-full truncate font-medium text-ink">{userId ? firstName(name) : name}</bdi>
      <span title={text} dir="auto" className="line-clamp-2 text-sm wrap-anywhere text-muted">
        {text}
      </span>
    </>
  );
  return href ? (
    <Link
      href={href}
      title={title}
      className={cn(look, 'transition-colors duration-(--time-hover) hover:bg-control/50')}
    >
      {content}
    </Link>
  ) : (
    <div title={title} className={look}>
      {content}
    </div>
  );
}, isEqual);
