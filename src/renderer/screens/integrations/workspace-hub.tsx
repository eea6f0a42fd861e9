import { Bell, ClipboardList, Link2, Shield, Store, Users } from 'lucide-react';
import { useState } from 'react';
import type { IntegrationCatalogItem } from '../../../common/integration-catalog';
import type { ConnectionScope } from '../../../common/integrations';
import { fetchBundle, fetchLeases, fetchPolicy } from '../../api/integrations';
import { Banner } from '../../kit/banner';
import { LoadError } from '../../kit/load-error';
import { Tabs } from '../../kit/tabs';
import { useResource } from '../../lib/resource';
import { loadConnections } from '../../state/integration-logos';
import { useWorkspaceSocket } from '../../state/use-workspace-socket';
import { Access } from './access/access';
import { AuditPanel } from './audit-panel';
import { Connected } from './connected/connected';
import { ConnectDialog } from './dialogs/connect-dialog';
import { CustomConnectDialog } from './dialogs/custom-connect-dialog';
import { Marketplace } from './marketplace/marketplace';
import { useCatalog } from './marketplace/use-catalog';
import { EventNotificationsPanel } from './notifications/event-notifications-panel';
import { PolicyPanel } from './policy-panel';

export const TABS = [
  { id: 'marketplace', label: 'Marketplace', icon: Store },
  { id: 'connected', label: 'Connected', icon: Link2 },
  { id: 'access', label: 'Access & leases', icon: Users },
  { id: 'policy', label: 'Policy', icon: Shield },
  { id: 'audit', label: 'Audit', icon: ClipboardList },
  { id: 'notifications', label: 'Event notifications', icon: Bell },
] as const;

export type HubTab = (typeof TABS)[number]['id'];

interface Props {
  orgId: string;
  userId: string;
  canManage: boolean;
  tab: HubTab;
  onSelectTab: (tab: HubTab) => void;
  /** Why an OAuth sign-in failed. No load clears it. */
  returnError: string;
}

async function fetchRules(orgId: string) {
  const [leases, policy, bundle] = await Promise.all([fetchLeases(orgId), fetchPolicy(orgId), fetchBundle(orgId)]);
  return { leases, policy, bundle };
}

/** The tabs of one workspace, with the data that they share. */
export function WorkspaceHub({ orgId, userId, canManage, tab, onSelectTab, returnError }: Props) {
  const loaded = useResource(orgId, loadConnections);
  const rules = useResource(orgId, fetchRules);
  const catalog = useCatalog(orgId, tab === 'marketplace');
  const [target, setTarget] = useState<{ item: IntegrationCatalogItem; scope: ConnectionScope } | null>(null);
  const loadCore = () => Promise.all([loaded.reload(), rules.reload()]);
  useWorkspaceSocket(orgId, {
    'integration-status': loadCore,
    'lease-requested': loadCore,
    'lease-updated': loadCore,
    connect: loadCore,
  });

  const connections = loaded.data;
  const { leases = [], policy, bundle } = rules.data ?? {};
  const counts: Partial<Record<HubTab, number>> = {
    connected: connections ? connections.org.length + connections.personal.length : 0,
    access: leases.filter(({ ownerUserId, status }) => ownerUserId === userId && status === 'pending').length,
  };
  const error = loaded.error || rules.error || catalog.error;
  const shared = { orgId, userId, canManage, connections, marketplace: catalog.page.catalog, onChanged: loadCore };
  const dialog = {
    orgId,
    onClose: () => setTarget(null),
    onDone() {
      setTarget(null);
      void loadCore();
      onSelectTab('connected');
    },
  };

  return (
    <div className="flex flex-col gap-5">
      {returnError && <Banner tone="danger">{returnError}</Banner>}
      {error && <LoadError message={error} onRetry={() => Promise.all([loadCore(), catalog.reload()])} />}
      {/* Without their icons all six fit into a small window. */}
      <div className="@max-3xl:[--tab-space:8px] @max-3xl:[&_svg]:hidden">
        <Tabs
          label="Integrations"
          tabs={TABS.map((each) => ({ ...each, count: counts[each.id] }))}
          active={tab}
          onChange={onSelectTab}
        />
      </div>
      {tab === 'marketplace' && (
        <Marketplace {...shared} catalog={catalog} onConnect={(item, scope) => setTarget({ item, scope })} />
      )}
      {tab === 'connected' && <Connected {...shared} bundle={bundle} />}
      {tab === 'access' && connections && policy && <Access {...shared} leases={leases} policy={policy} />}
      {tab === 'policy' && policy && (
        <PolicyPanel
          orgId={orgId}
          policy={policy}
          canManage={canManage}
          connections={connections}
          onSaved={(saved) => {
            rules.update((held) => held && { ...held, policy: saved });
            // The policy decides what runs get.
            void rules.reload();
          }}
        />
      )}
      {tab === 'audit' && <AuditPanel orgId={orgId} canManage={canManage} />}
      {tab === 'notifications' && <EventNotificationsPanel orgId={orgId} canManage={canManage} />}
      {target?.item.id === 'custom' && <CustomConnectDialog {...dialog} />}
      {target && target.item.id !== 'custom' && (
        <ConnectDialog {...dialog} {...target} connectMeta={catalog.page.connect} />
      )}
    </div>
  );
}
