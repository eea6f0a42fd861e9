import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { cn } from '../../../lib/cn';
import { lookUp } from '../../../lib/look-up';
import type { ElementProps } from './element';

const HEADING_SIZES = { h1: 'text-lg', h2: 'text-md', h3: 'text-base', h4: 'text-sm' };

export function Heading({ props: { text, level } }: ElementProps<'Heading'>) {
  const Tag = level && lookUp(HEADING_SIZES, level) ? level : 'h2';
  return <Tag className={cn('font-semibold', HEADING_SIZES[Tag])}>{text}</Tag>;
}

const TEXT_VARIANTS = {
  caption: 'text-xs text-muted',
  muted: 'text-ui text-muted',
  lead: 'text-[13.5px] text-secondary',
  code: 'size-fit rounded-xs bg-control px-1 py-0.5 font-mono text-xs',
};

export function Text({ props: { text, variant } }: ElementProps<'Text'>) {
  return (
    <p className={cn('max-w-full min-w-0 whitespace-pre-wrap', lookUp(TEXT_VARIANTS, variant ?? 'body'))}>{text}</p>
  );
}

const BADGE_VARIANTS = {
  default: 'border-accent-line bg-accent-soft text-accent-text',
  secondary: 'bg-control text-secondary',
  destructive: 'border-danger-line bg-danger-soft text-danger-text',
  outline: 'text-muted',
};

export function Badge({ props: { text, variant } }: ElementProps<'Badge'>) {
  return (
    <span
      className={cn(
        'block h-5 w-fit max-w-full truncate rounded-full border border-line px-2 text-[10.5px]/[18px] font-medium',
        lookUp(BADGE_VARIANTS, variant ?? 'default'),
      )}
    >
      {text}
    </span>
  );
}

const ALERT_TYPES = {
  info: [Info, 'border-accent-line bg-accent-soft text-accent-text'],
  success: [CircleCheck, 'border-success-line bg-success-soft text-success-text'],
  warning: [TriangleAlert, 'border-warning-line bg-warning-soft text-warning-text'],
  error: [CircleAlert, 'border-danger-line bg-danger-soft text-danger-text'],
} as const;

export function Alert({ props: { title, message, type } }: ElementProps<'Alert'>) {
  const found = lookUp(ALERT_TYPES, type ?? 'info');
  if (!found) throw new Error(`Unknown alert type: ${type}`);
  const [Icon, look] = found;
  return (
    <div role="alert" className={cn('flex min-w-0 gap-2 rounded-md border px-3 py-2', look)}>
      <Icon size={14} className="mt-0.5 shrink-0" />
      <div className="min-w-0">
        <div className="text-ui font-medium">{title}</div>
        {message && <div className="text-sm text-secondary">{message}</div>}
      </div>
    </div>
  );
}
