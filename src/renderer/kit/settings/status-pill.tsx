import type { ReactNode } from 'react';
import { Badge, type BadgeTone } from '../badge';

const PILL_TONES = {
  success: 'success',
  warning: 'warning',
  danger: 'danger',
  muted: 'neutral',
  accent: 'accent',
} satisfies Record<string, BadgeTone>;

export type PillTone = keyof typeof PILL_TONES;

interface Props {
  tone?: PillTone;
  dot?: boolean;
  children: ReactNode;
}

export function StatusPill({ tone = 'muted', dot = false, children }: Props) {
  return (
    <Badge tone={PILL_TONES[tone]} className="gap-1.5">
      {dot && <span aria-hidden className="size-1.5 rounded-full bg-current" />}
      {children}
    </Badge>
  );
}
