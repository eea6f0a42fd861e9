/*
 * Renders a bordered message box with an icon, the text and an optional action. The tone picks the
 * colours and the default icon from one table. It also decides how a screen reader hears of the
 * box: `danger` becomes an alert, which is announced at once, and the other tones a status, which
 * waits its turn.
 */
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn';

const TONES = {
  neutral: { icon: Info, look: 'border-line bg-surface text-secondary' },
  info: { icon: Info, look: 'border-accent-line bg-accent-soft text-accent-text' },
  success: { icon: CircleCheck, look: 'border-success-line bg-success-soft text-success-text' },
  warning: { icon: TriangleAlert, look: 'border-warning-line bg-warning-soft text-warning-text' },
  danger: { icon: CircleAlert, look: 'border-danger-line bg-danger-soft text-danger-text' },
};

interface Props {
  tone: keyof typeof TONES;
  /**
   * Replaces the tone's own icon; the colours stay those of the tone.
   */
  icon?: LucideIcon;
  /** The way out, at the right. */
  action?: ReactNode;
  className?: string;
  children: ReactNode;
}

export function Banner({ tone, icon, action, className, children }: Props) {
  const Icon = icon ?? TONES[tone].icon;
  return (
    <div
      role={tone === 'danger' ? 'alert' : 'status'}
      className={cn('flex items-center gap-2 rounded-md border px-3 py-2 text-ui', TONES[tone].look, className)}
    >
      {/* Beside the first of several lines. */}
      <span className="flex min-w-0 flex-1 gap-2">
        <Icon size={14} className="mt-0.5 shrink-0" />
        <span className="min-w-0 flex-1 break-words whitespace-pre-wrap">{children}</span>
      </span>
      {action}
    </div>
  );
}
