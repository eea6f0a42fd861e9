import { Check, Plug, User, Users } from 'lucide-react';
import type { IntegrationBundle } from '../../../../common/integrations';
import { EmptyHint } from '../../../kit/empty-hint';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Skeleton } from '../../../kit/skeleton';
import type { TabProps } from '../tab-props';
import { ConnectionRow } from './connection-row';

const SECTIONS = [
  {
    scope: 'org',
    icon: Users,
    title: 'Team connections',
    description: "Shared credentials used for every member's read tools. Write tools are hidden from runs.",
    empty: 'No team connections',
  },
  {
    scope: 'personal',
    icon: User,
    title: 'Your connections',
    description: "Only used when you plove. External writes are attributed to you and follow the room's approval mode.",
    empty: 'No personal connections',
  },
] as const;

/** What the person's runs get, and the connections that it comes from. */
export function Connected({
  connections,
  bundle,
  userId,
  canManage,
  ...shared
}: TabProps & { bundle?: IntegrationBundle }) {
  if (!connections) return <Skeleton className="h-40" />;
  return (
    <div className="flex flex-col gap-6">
      <section>
        <SectionHeader
          icon={Plug}
          title="What your runs get"
          description="Resolved for you right now: team connections (read) merged with your personal ones and active leases (read + write)."
        />
        {bundle?.bundle.length ? (
          <Panel className="flex flex-col gap-1.5 px-4 py-3">
            {[...new Set(bundle.preamble)].map((sentence) => (
              <p key={sentence} className="flex gap-2 text-secondary">
                <Check size={14} strokeWidth={2} aria-hidden className="mt-0.75 shrink-0 text-success" />
                <span className="min-w-0 break-words">{sentence}</span>
              </p>
            ))}
          </Panel>
        ) : (
          <EmptyHint icon={Plug} title="No live tools" />
        )}
      </section>
      {SECTIONS.map(({ scope, empty, ...header }) => (
        <section key={scope}>
          <SectionHeader {...header} />
          {connections[scope].length === 0 ? (
            <EmptyHint icon={header.icon} title={empty} />
          ) : (
            <Panel className="divide-y divide-line">
              {connections[scope].map((connection) => (
                <ConnectionRow
                  key={connection.id}
                  {...shared}
                  connection={connection}
                  canEdit={canManage || (scope === 'personal' && connection.userId === userId)}
                  canReview={canManage && scope === 'org'}
                />
              ))}
            </Panel>
          )}
        </section>
      ))}
    </div>
  );
}
