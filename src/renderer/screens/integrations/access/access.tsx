import { Users } from 'lucide-react';
import { useState } from 'react';
import { catalogItem } from '../../../../common/integration-catalog';
import type { ConnectionLease, IntegrationConnection, IntegrationPolicy } from '../../../../common/integrations';
import { decideLease, revokeLease } from '../../../api/integrations';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { EmptyHint } from '../../../kit/empty-hint';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { useActions } from '../../../lib/use-action';
import { ProviderMark, providerMarkForConnection } from '../provider-mark';
import type { TabProps } from '../tab-props';
import { type LeaseAction, LeaseList } from './lease-list';
import { RequestDialog } from './request-dialog';

interface Props extends TabProps {
  leases: ConnectionLease[];
  policy: IntegrationPolicy;
}

/** Lending and borrowing personal connections. */
export function Access({ orgId, userId, connections, leases, policy, marketplace, onChanged }: Props) {
  const { run, pending, error } = useActions();
  // The connection stays while its dialog fades out.
  const [asking, setAsking] = useState<{ connection: IntegrationConnection; isOpen: boolean } | null>(null);
  const teammates = connections?.teammates ?? [];
  const incoming = leases.filter(({ ownerUserId }) => ownerUserId === userId);
  const outgoing = leases.filter(({ requesterUserId }) => requesterUserId === userId);
  const others = leases.filter((lease) => lease.ownerUserId !== userId && lease.requesterUserId !== userId);

  const act = (id: string, action: LeaseAction) =>
    run(`${action}:${id}`, 'Failed', async () => {
      await (action === 'revoke' ? revokeLease(orgId, id) : decideLease(orgId, id, action === 'approve'));
      await onChanged();
    });

  const nameOf = ({ provider, label }: IntegrationConnection) =>
    (marketplace.find(({ id }) => id === provider) ?? catalogItem(provider))?.name ?? (label || provider);

  return (
    <div className="flex flex-col gap-6">
      {error && <Banner tone="danger">{error}</Banner>}
      {!policy.allowLeasing && <Banner tone="info">Leasing is disabled by team policy.</Banner>}
      <section>
        <SectionHeader
          title="Requests for your connections"
          description="Approving lets one teammate’s agents read and write through your account for a bounded time, in all sessions or in one."
        />
        <LeaseList side="incoming" leases={incoming} empty="No requests." onAct={act} pending={pending} />
      </section>
      <section>
        <SectionHeader
          title="Borrow a teammate's connection"
          description="Your agents then read and write through that teammate’s account until the time is up."
        />
        {teammates.length === 0 && <EmptyHint icon={Users} title="No teammate connections" />}
        <div className="grid gap-2 @xl:grid-cols-2 @4xl:grid-cols-3">
          {teammates.map((connection) => (
            <Panel key={connection.id} className="flex min-w-0 items-center gap-3 px-3 py-2.5">
              <ProviderMark item={providerMarkForConnection(connection.provider, marketplace, connection)} />
              <div className="min-w-0 flex-1">
                <p className="truncate font-medium text-ink">{nameOf(connection)}</p>
                <p className="truncate text-sm text-muted">{connection.userName || 'Teammate'}</p>
              </div>
              <Button
                size="sm"
                disabled={!policy?.allowLeasing}
                onClick={() => setAsking({ connection, isOpen: true })}
              >
                Request
              </Button>
            </Panel>
          ))}
        </div>
      </section>
      <section>
        <SectionHeader title="Your requests" />
        <LeaseList
          side="outgoing"
          leases={outgoing}
          empty="You haven't requested access."
          onAct={act}
          pending={pending}
        />
      </section>
      {others.length > 0 && (
        <section>
          <SectionHeader title="All team leases" description="Visible to admins." />
          <LeaseList side="others" leases={others} onAct={act} pending={pending} />
        </section>
      )}
      {asking && (
        <RequestDialog
          {...asking}
          orgId={orgId}
          policy={policy}
          onClose={() => setAsking({ ...asking, isOpen: false })}
          onSent={onChanged}
        />
      )}
    </div>
  );
}
