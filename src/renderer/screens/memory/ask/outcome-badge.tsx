import { Badge, type BadgeTone } from '../../../kit/badge';

const TONES = new Map<string, BadgeTone>([
  ['answered', 'success'],
  ['fallback', 'warning'],
  ['limited', 'warning'],
  ['error', 'danger'],
]);

/** How a question ended. */
export function OutcomeBadge({ outcome }: { outcome: string }) {
  return <Badge tone={TONES.get(outcome)}>{outcome.charAt(0).toUpperCase() + outcome.slice(1)}</Badge>;
}

export const formatLatency = (ms: number): string => `${(ms / 1000).toFixed(1)}s`;
