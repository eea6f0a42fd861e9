import { Brain, GitCompare, Handshake, type LucideIcon, Search, SquareTerminal, Wrench } from 'lucide-react';
import { PloveLogo } from '../../../kit/brand/logo';
import { cn } from '../../../lib/cn';
import { ProviderLogo } from '../../../widgets/logos/provider-logo';

const BUILTIN_ICONS = new Map<string, LucideIcon>([
  ['search', Search],
  ['read', Search],
  ['executor', SquareTerminal],
  ['terminal', SquareTerminal],
  ['edit', GitCompare],
  ['memory', Brain],
  ['handoff', Handshake],
  ['other', Wrench],
]);

interface Props {
  category: string;
  className?: string;
}

function Mark({ category }: Props) {
  if (category === 'plove' || category === 'general') return <PloveLogo size={20} />;
  const Icon = BUILTIN_ICONS.get(category);
  return Icon ? <Icon size={15} strokeWidth={1.75} /> : <ProviderLogo id={category} size={20} />;
}

/** The tile of a kind of work, of the product or of an outside provider. */
export function ToolIcon({ category, className }: Props) {
  return (
    <span
      aria-hidden
      className={cn(
        'relative flex size-7 shrink-0 items-center justify-center rounded-md border border-line bg-raised text-secondary',
        className,
      )}
    >
      <Mark category={category} />
    </span>
  );
}
