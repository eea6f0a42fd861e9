/*
 * Draws a label, a large figure and an optional hint in a bordered box.
 */
import type { ReactNode } from 'react';
import { Label } from './label';

interface Props {
  label: string;
  value: ReactNode;
  hint?: ReactNode;
  /** A colour for the figures. */
  accent?: string;
}

/**
 * `accent` is an inline style and so wins over `text-ink`; when undefined it sets nothing and the
 * class applies.
 */
export function StatCard({ label, value, hint, accent }: Props) {
  return (
    <div className="rounded-lg border border-line bg-surface px-4 py-3">
      <Label>{label}</Label>
      <div className="mt-1 text-2xl font-medium text-ink tabular-nums" style={{ color: accent }}>
        {value}
      </div>
      {hint && <div className="mt-0.5 text-xs text-muted">{hint}</div>}
    </div>
  );
}
