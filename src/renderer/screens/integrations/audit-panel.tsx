import { ClipboardList } from 'lucide-react';
import { memo, useDeferredValue, useState } from 'react';
import type { AuditOutcome, IntegrationAuditEntry } from '../../../common/integrations';
import { fetchIntegrationAudit, integrationAuditExportPath } from '../../api/integrations';
import { Badge } from '../../kit/badge';
import { EmptyHint } from '../../kit/empty-hint';
import { LoadError } from '../../kit/load-error';
import { Panel } from '../../kit/panel';
import { SectionHeader } from '../../kit/section-header';
import { Segmented } from '../../kit/segmented';
import { Skeleton } from '../../kit/skeleton';
import { useResource } from '../../lib/resource';
import { timeAgo } from '../../lib/time-ago';
import { automationHref } from '../../navigation/automation-href';
import { Link } from '../../navigation/router';
import { AuditExportBar } from '../../widgets/audit/audit-export-bar';

const FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'write', label: 'Writes' },
  { value: 'problems', label: 'Blocked & errors' },
] as const;

/** Leaves a narrow table, so that tool and outcome stay in view. */
const WIDE = '@max-4xl:hidden';
const COLUMNS = {
  Tool: '',
  User: 'w-20 @4xl:w-28',
  Where: 'w-36 @max-3xl:hidden',
  Via: `w-40 ${WIDE}`,
  Charge: `w-22 ${WIDE}`,
  Outcome: 'w-34',
  When: 'w-20',
};

const OUTCOME_TONES: Record<AuditOutcome, string> = {
  ok: 'text-success-text',
  error: 'text-danger-text',
  blocked: 'text-warning-text',
  approval_requested: 'font-medium text-orange',
};

/** More than a window holds; the others follow in a background render. */
const FIRST_ROWS = 40;

export function AuditPanel({ orgId, canManage }: { orgId: string; canManage: boolean }) {
  const { data, error, reload } = useResource(canManage ? orgId : null, fetchIntegrationAudit);
  const [filter, setFilter] = useState<(typeof FILTERS)[number]['value']>('all');
  if (!canManage) return <EmptyHint icon={ClipboardList} title="Admins only" />;
  if (error) return <LoadError message={error} onRetry={reload} />;
  if (!data) return <Skeleton className="h-40" />;
  const shown = data.audit.filter(
    ({ write, outcome }) => filter === 'all' || (filter === 'write' ? write : outcome !== 'ok'),
  );
  return (
    <section>
      <SectionHeader
        icon={ClipboardList}
        title="Tool calls"
        description="Every external tool call through the Nuvra MCP proxy — who, where, and what happened."
        actions={<Segmented label="Which calls" options={FILTERS} value={filter} onChange={setFilter} />}
      />
      <div className="flex flex-col gap-3">
        <AuditExportBar exportPath={integrationAuditExportPath(orgId)} />
        {shown.length === 0 ? (
          <EmptyHint icon={ClipboardList} title="No tool calls" />
        ) : (
          <AuditTable key={filter} entries={shown} />
        )}
      </div>
    </section>
  );
}

function AuditTable({ entries }: { entries: IntegrationAuditEntry[] }) {
  const count = useDeferredValue(entries.length, FIRST_ROWS);
  return (
    <Panel className="overflow-x-auto">
      <table className="w-full min-w-130 table-fixed text-left text-sm text-secondary [&_:is(td,th)]:truncate [&_:is(td,th)]:px-2 [&_:is(td,th):first-child]:pl-4">
        <thead>
          <tr className="h-8 text-xs text-muted">
            {Object.entries(COLUMNS).map(([heading, width]) => (
              <th key={heading} className={`font-normal ${width}`}>
                {heading}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {entries.slice(0, count).map((entry) => (
            <AuditRow key={entry.id} entry={entry} />
          ))}
        </tbody>
      </table>
    </Panel>
  );
}

const AuditRow = memo(function AuditRow({ entry }: { entry: IntegrationAuditEntry }) {
  const { tool, write, userName, instantCharge, outcome, error, createdAt } = entry;
  const via = routeOf(entry);
  return (
    <tr className="h-11 border-t border-line">
      <td>
        <span className="flex items-center gap-2">
          <span title={tool} className="truncate font-mono text-ink">
            {tool}
          </span>
          {write && <Badge tone="warning">write</Badge>}
        </span>
        {via.length > 0 && <span className="block truncate text-xs text-muted @4xl:hidden">{via.join(', ')}</span>}
      </td>
      <td>{userName || '—'}</td>
      <td className="@max-3xl:hidden">
        <Where entry={entry} />
      </td>
      <td title={via.join(', ')} className={WIDE}>
        {via[0] ?? '—'}
        {via[1] && <span className="block truncate text-xs text-muted">{via[1]}</span>}
      </td>
      <td className={`text-muted tabular-nums ${WIDE}`}>{Number(instantCharge) ? `$${instantCharge}` : 'No charge'}</td>
      <td title={error} className={OUTCOME_TONES[outcome]}>
        {outcome.replace('_', ' ')}
      </td>
      <td className="text-muted tabular-nums">{timeAgo(createdAt)}</td>
    </tr>
  );
});

/** The connection and whose account was used. Old entries only know its scope. */
function routeOf({ credentialSource, connector, account, connectionScope }: IntegrationAuditEntry): string[] {
  if (credentialSource === 'instant_account') return ['Nuvra wallet'];
  return (connector ? [connector, account] : [connectionScope]).filter((text) => text !== undefined);
}

function Where({ entry }: { entry: IntegrationAuditEntry }) {
  const { automationId, automationRunId, automationName, roomId, issueId, swarmId, placeName } = entry;
  if (automationId) {
    const run = automationRunId ? `?tab=runs&run=${encodeURIComponent(automationRunId)}` : '';
    return (
      <Link href={automationHref(automationId) + run} className="text-accent-text hover:underline">
        {automationName || 'Automation'}
      </Link>
    );
  }
  const [path, id, kind] =
    (roomId && ['/room', roomId, 'session']) ||
    (issueId && ['/issues', issueId, 'issue']) ||
    (swarmId && ['/swarms', swarmId, 'swarm']) ||
    [];
  if (!id) return '—';
  // Gone by now, or not open to this person.
  if (!placeName) return <span title={id}>{`Another ${kind}`}</span>;
  return (
    <Link href={`${path}/${encodeURIComponent(id)}`} title={placeName} className="text-accent-text hover:underline">
      {placeName}
    </Link>
  );
}
