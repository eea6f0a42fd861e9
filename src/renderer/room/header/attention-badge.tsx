import { Badge } from '../../kit/badge';
import { cn } from '../../lib/cn';
import type { RoomAttention } from '../context/room-attention';

/** Three kinds wait for a person; the stronger the line, the sooner. */
const TONE: Record<RoomAttention['kind'], string> = {
  approval: 'border-warning bg-warning-soft text-warning-text',
  ping: 'border-warning-line bg-warning-soft text-warning-text',
  error: 'border-danger-line bg-danger-soft text-danger-text',
  drive: 'border-warning-line/50 bg-warning-soft text-warning-text',
  running: 'border-success-line bg-success-soft text-success-text',
  unread: 'border-accent-line bg-accent-soft text-accent-text',
};

/** What a room wants from its people right now. */
export function AttentionBadge({ attention, title }: { attention: RoomAttention | null; title?: string }) {
  if (!attention) return null;
  const { kind, label, count } = attention;
  return (
    <Badge title={title} className={cn('border', TONE[kind])}>
      {kind === 'running' && <span aria-hidden className="size-1.5 animate-live rounded-full bg-success" />}
      {label}
      {count ? ` ${count}` : ''}
    </Badge>
  );
}
