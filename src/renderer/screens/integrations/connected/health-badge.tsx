/*
 * Shows the state of a connection as a toned badge, with its last error as the tooltip.
 */
import { Check, type LucideIcon, TriangleAlert } from 'lucide-react';
import type { ConnectionHealth, IntegrationConnection } from '../../../../common/integrations';
import { Badge, type BadgeTone } from '../../../kit/badge';

const HEALTH: Record<ConnectionHealth, { label: string; tone: BadgeTone; icon?: LucideIcon }> = {
  healthy: { label: 'Healthy', tone: 'success', icon: Check },
  error: { label: 'Error', tone: 'danger', icon: TriangleAlert },
  expiring: { label: 'Expiring soon', tone: 'warning', icon: TriangleAlert },
  unknown: { label: 'Not tested', tone: 'neutral' },
};

export function HealthBadge({ connection: { health, lastError } }: { connection: IntegrationConnection }) {
  // A health that the table doesn't hold reads as “Not tested”. The label is split off because the
  // rest goes to the badge as props.
  const { label, ...look } = HEALTH[health] ?? HEALTH.unknown;
  return (
    <Badge {...look} title={lastError}>
      {label}
    </Badge>
  );
}
