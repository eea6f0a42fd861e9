import { RefreshCw } from 'lucide-react';
import type { AutomationDelivery } from '../../../../common/automations';
import { fetchAutomationDeliveries, retryAutomationDelivery } from '../../../api/automations';
import { Button } from '../../../kit/button';
import { IconButton } from '../../../kit/icon-button';
import { Panel } from '../../../kit/panel';
import { StatusLine } from '../../../kit/settings/status-line';
import { type PillTone, StatusPill } from '../../../kit/settings/status-pill';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { Section } from '../../../widgets/automations/form-section';
import { TimeAgo } from '../../../widgets/automations/time-ago';

const TONES: Partial<Record<AutomationDelivery['status'], PillTone>> = { sent: 'success', failed: 'danger' };
const CHANNELS = { in_app: 'In-app', slack: 'Slack', space: 'Space' };

/** What became of a rule's notices. */
export function DeliveryLog({ automationId }: { automationId: string }) {
  const { data, error, loading, reload } = useResource(automationId, fetchAutomationDeliveries);
  const refresh = (
    <IconButton size="sm" icon={RefreshCw} label="Refresh delivery log" tooltip="Refresh" onClick={reload} />
  );
  return (
    <Section title="Delivery log" action={refresh}>
      <StatusLine error={error} />
      {loading && <p className="animate-late text-sm text-muted">Loading deliveries…</p>}
      {data?.length === 0 && (
        <p className="text-sm text-muted">No deliveries yet. They appear here after the rule fires.</p>
      )}
      <Panel className="divide-y divide-line empty:hidden">
        {data?.map((delivery) => (
          <DeliveryRow key={delivery.id} delivery={delivery} onRetried={reload} />
        ))}
      </Panel>
    </Section>
  );
}

function DeliveryRow({ delivery, onRetried }: { delivery: AutomationDelivery; onRetried: () => Promise<void> }) {
  const { id, status, channel, attempts, maxAttempts, title, lastError, sentAt, createdAt } = delivery;
  const retry = useAction(id, 'Failed to retry delivery');
  return (
    <div className="flex items-center gap-3 px-3.5 py-2.5">
      <div className="flex min-w-0 flex-1 flex-col gap-0.5">
        <div className="flex flex-wrap items-center gap-x-2.5 text-sm text-muted tabular-nums">
          <StatusPill tone={TONES[status] ?? 'warning'}>{status}</StatusPill>
          <span className="font-medium text-secondary">{CHANNELS[channel]}</span>
          <span>
            {attempts}/{maxAttempts} attempts
          </span>
          <TimeAgo time={sentAt ?? createdAt} />
        </div>
        {title && <p className="truncate text-ui text-ink">{title}</p>}
        {lastError && <p className="text-sm wrap-anywhere text-danger-text">{lastError}</p>}
        <StatusLine error={retry.error} />
      </div>
      {(status === 'failed' || status === 'retrying') && (
        <Button
          size="sm"
          busy={retry.pending}
          onClick={() => retry.run(() => retryAutomationDelivery(id).then(onRetried))}
        >
          Retry
        </Button>
      )}
    </div>
  );
}
