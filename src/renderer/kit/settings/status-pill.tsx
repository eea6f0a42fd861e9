/*
 * Draws a `Badge` with an optional dot in the text's own colour. Tones pass through unchanged
 * except 'muted', the default, which `Badge` receives as 'neutral'.
 */
import type { ReactNode } from 'react';
import { Badge } from '../badge';

export type PillTone = 'success' | 'warning' | 'danger' | 'muted' | 'accent';

interface Props {
  tone?: PillTone;
  dot?: boolean;
  children: ReactNode;
}

export function StatusPill({ tone = 'muted', dot = false, children }: Props) {
  return (
    <Badge tone={tone === 'muted' ? 'neutral' : tone} className="gap-1.5">
      {dot && <span aria-hidden className="size-1.5 rounded-full bg-current" />}
      {children}
    </Badge>
  );
}
