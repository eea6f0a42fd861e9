/*
 * Draws the small square tile that marks a call's category. The product's own categories get its
 * logo, built-in kinds a line icon, and everything else counts as a provider whose logo is looked
 * up. The tile is hidden from screen readers, so the text beside it has to carry the meaning.
 */
import { Brain, GitCompare, Handshake, type LucideIcon, Search, SquareTerminal, Wrench } from 'lucide-react';
import { PloveLogo } from '../../../kit/brand/logo';
import { cn } from '../../../lib/cn';
import { ProviderLogo } from '../../../widgets/logos/provider-logo';
import { useCallConnection } from './call-connection';
import type { ToolCallEntry } from './tool-call-entry';

/**
 * A category missing here is treated as a provider's id, so a new built-in kind needs an entry.
 */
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
  call: ToolCallEntry;
  className?: string;
}

/**
 * Separate from `Mark`, so that the connection hook runs only for provider logos. Without a
 * connection `logoUrl` is undefined and the id alone is left to choose the logo.
 */
function ConnectionLogo({ call }: Props) {
  return <ProviderLogo id={call.tool_category} size={20} logoUrl={useCallConnection(call)?.iconUrl} />;
}

function Mark({ call }: Props) {
  const category = call.tool_category;
  if (category === 'plove' || category === 'general') return <PloveLogo size={20} />;
  const Icon = BUILTIN_ICONS.get(category);
  return Icon ? <Icon size={15} /> : <ConnectionLogo call={call} />;
}

/** The tile of a kind of work, of the product or of an outside provider. */
export function ToolIcon({ call, className }: Props) {
  return (
    <span
      aria-hidden
      className={cn(
        'relative flex size-7 shrink-0 items-center justify-center rounded-md border border-line bg-raised text-secondary',
        className,
      )}
    >
      <Mark call={call} />
    </span>
  );
}
