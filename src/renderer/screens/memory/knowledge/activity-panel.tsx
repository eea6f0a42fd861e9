/*
 * Shows a workspace's run receipts beside its audit log. Each list is loaded by its own
 * `useRefreshed` call, fed with the same `orgId` and `refreshKey`, and goes through the same
 * states: an error line, a skeleton while loading, a hint when empty, then the rows. The audit log
 * sits in a component of its own because a hook can't be called conditionally: leaving that
 * component out for people who can't manage the workspace also leaves out its request.
 */
import { Lock } from 'lucide-react';
import type { BrainAuditEntry } from '../../../../common/memory';
import { brainAuditExportPath, fetchBrainAudit, fetchReceipts } from '../../../api/memories';
import { EmptyHint } from '../../../kit/empty-hint';
import { PageRows } from '../../../kit/page-rows';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Skeleton } from '../../../kit/skeleton';
import { cn } from '../../../lib/cn';
import { timeAgo } from '../../../lib/time-ago';
import { useRefreshed } from '../../../lib/use-refreshed';
import { AuditExportBar } from '../../../widgets/audit/audit-export-bar';
import { ListError } from '../../../widgets/memory/list-error';
import { ReceiptRow } from './receipt-row';

/**
 * Each label is the middle of a sentence, after the actor and before the target, as in "Teammate
 * changed pin on" followed by the target. An action without an entry here is shown by its raw
 * name, so a new kind of action still gets a readable row.
 */
const ACTION_LABEL: Record<string, string> = {
  'memory.create': 'created',
  'memory.propose': 'proposed',
  'memory.accept': 'accepted',
  'memory.reject': 'rejected',
  'memory.archive': 'archived',
  'memory.edit': 'edited',
  'memory.pin': 'changed pin on',
  'memory.promote': 'promoted',
  'inferred.approve': 'approved inferred',
  'inferred.decline': 'declined inferred',
  'settings.update': 'updated settings',
  'settings.key_set': 'connected Supermemory',
  'settings.key_cleared': 'removed the Supermemory key',
  'room.auto_memory': 'changed room auto-memory',
  'dream.sync': 'synced dream candidates',
  export: 'exported the brain',
  'migration.legacy': 'imported legacy memory',
};

interface Props {
  orgId: string;
  refreshKey: number;
}

/** What runs received, and for owners and admins who changed what. */
export function ActivityPanel({ canManage, ...live }: Props & { canManage: boolean }) {
  const receipts = useRefreshed(live.orgId, (orgId) => fetchReceipts(orgId, { limit: 40 }), live.refreshKey);
  return (
    <div className="grid grid-cols-1 gap-6 @3xl:grid-cols-2">
      <section aria-label="Run receipts">
        <SectionHeader
          title="Run receipts"
          description="Which tags each run searched, which memories it received, and whether memory changed afterwards."
        />
        <ListError list={receipts} />
        {receipts.loading && <Skeleton className="h-40 rounded-lg" />}
        {receipts.data?.length === 0 && <EmptyHint title="No memory use" />}
        {!!receipts.data?.length && (
          <Panel>
            <ul className="divide-y divide-line">
              {receipts.data.map((receipt) => (
                <ReceiptRow key={receipt.id} r={receipt} />
              ))}
            </ul>
          </Panel>
        )}
      </section>
      <section aria-label="Audit log">
        <SectionHeader title="Audit log" description="Who accepted, archived, promoted, and changed settings." />
        {canManage ? <AuditLog {...live} /> : <EmptyHint icon={Lock} title="Admins only" />}
      </section>
    </div>
  );
}

/**
 * Kept outside the component so that `PageRows` gets the same function on every render.
 */
const idOf = ({ id }: BrainAuditEntry) => id;

/**
 * `entries` is undefined until data has arrived, which differs from an empty list: the export bar
 * shows for an empty log too, but not before there is data.
 */
function AuditLog({ orgId, refreshKey }: Props) {
  const log = useRefreshed(orgId, fetchBrainAudit, refreshKey);
  const entries = log.data?.audit;
  return (
    <>
      <ListError list={log} />
      {log.loading && <Skeleton className="h-40 rounded-lg" />}
      {entries && (
        <div className="mb-3">
          <AuditExportBar exportPath={brainAuditExportPath(orgId)} />
        </div>
      )}
      {entries?.length === 0 && <EmptyHint title="No activity" />}
      {!!entries?.length && (
        <Panel>
          <PageRows label="Activity" rows={entries} rowKey={idOf} rowHeight={37}>
            {(entry) => <AuditRow entry={entry} isFirst={entry === entries[0]} />}
          </PageRows>
        </Panel>
      )}
    </>
  );
}

/**
 * `h-9` is 36 pixels at the default root font size, and `box-content` puts the 1 pixel border
 * outside it, which makes the 37 that `AuditLog` passes as `rowHeight`. Change them together. The
 * first row has no border and stays at 36.
 */
function AuditRow({ entry, isFirst }: { entry: BrainAuditEntry; isFirst: boolean }) {
  // An empty `actorName` counts as missing: the row then says "Teammate" if there is a user id,
  // and otherwise uses the last fallback.
  const { actorName, actorUserId, action, target, createdAt } = entry;
  return (
    <div className={cn('flex h-9 items-center gap-3 px-4', !isFirst && 'box-content border-t border-line')}>
      <p dir="auto" title={target} className="min-w-0 flex-1 truncate text-ui text-muted">
        <span className="font-medium text-ink">{actorName || (actorUserId ? 'Teammate' : 'Nuvra')}</span>{' '}
        {ACTION_LABEL[action] ?? action} {target && <span className="font-mono text-xs text-secondary">{target}</span>}
      </p>
      <span className="shrink-0 text-xs text-faint tabular-nums">{timeAgo(createdAt)}</span>
    </div>
  );
}
