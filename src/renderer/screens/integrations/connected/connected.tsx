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
    description:
      'Shared accounts. Every member’s agents can use them, in each session where nobody has switched them off.',
    empty: 'No team connections',
  },
  {
    scope: 'personal',
    icon: User,
    title: 'Your connections',
    description:
      'Only for agents that work for you, or for a teammate to whom you lend one. What they write goes out in your name.',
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
          description="What agents that work for you can use right now. Of each app that is a connection lent to you, else your own, else the team’s."
        />
        {bundle?.bundle.length ? (
          <Panel className="flex flex-col gap-1.5 px-4 py-3">
            {[...new Set(bundle.preamble)].map((sentence) => (
              <p key={sentence} className="flex gap-2 text-secondary">
                <Check size={14} strokeWidth={2} className="mt-0.75 shrink-0 text-success" />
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
                  isOwnKey={connection.userId === userId}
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
