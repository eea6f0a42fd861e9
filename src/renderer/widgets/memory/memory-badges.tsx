import {
  Compass,
  FileText,
  Flag,
  GitBranch,
  Lightbulb,
  type LucideIcon,
  MessageSquareQuote,
  Pin,
  ShieldAlert,
} from 'lucide-react';
import { MEMORY_KINDS, type MemoryKind, type MemoryScope } from '../../../common/memory';
import { Badge, type BadgeTone } from '../../kit/badge';
import { lookUp } from '../../lib/look-up';

interface KindMeta {
  label: string;
  color: string;
  background: string;
  icon: LucideIcon;
  hint: string;
}

const kind = (label: string, color: string, icon: LucideIcon, hint: string): KindMeta => ({
  label,
  color: `var(--color-${color})`,
  background: `color-mix(in srgb, var(--color-${color}) 10%, transparent)`,
  icon,
  hint,
});

export const KIND_META: Record<MemoryKind, KindMeta> = {
  goal: kind('Goal', 'accent-text', Flag, 'What the team is trying to achieve'),
  decision: kind('Decision', 'violet', Compass, 'A choice and its rationale'),
  constraint: kind('Constraint', 'orange', ShieldAlert, 'Limits every agent must respect'),
  discovery: kind('Discovery', 'success-text', Lightbulb, 'A verified fact about the code'),
  handoff: kind('Handoff', 'warning-text', GitBranch, 'Done, remaining, and next owner'),
  feedback: kind('Feedback', 'danger-text', MessageSquareQuote, 'A correction or preference'),
  note: kind('Note', 'secondary', FileText, 'Anything else worth remembering'),
};

/** The kinds that a person can choose, in the order of the choice. */
export const EDITABLE_KINDS: readonly MemoryKind[] = MEMORY_KINDS;

const SCOPE_META: Record<MemoryScope, { label: string; color: string }> = {
  shared: { label: 'Workspace', color: 'var(--color-accent-text)' },
  room: { label: 'Room', color: 'var(--color-success)' },
  user: { label: 'Personal', color: 'var(--color-warning-text)' },
  repo: { label: 'Repository', color: 'var(--color-violet)' },
  issue: { label: 'Issue', color: 'var(--color-orange)' },
  swarm: { label: 'Swarm', color: 'var(--color-danger)' },
  agent: { label: 'Agent', color: 'var(--color-secondary)' },
};

export const kindMeta = (kind: string): KindMeta => lookUp(KIND_META, kind) ?? KIND_META.note;

export const scopeMeta = (scope: string) => lookUp(SCOPE_META, scope) ?? { label: scope, color: 'var(--color-muted)' };

export const ScopeDot = ({ scope }: { scope: string }) => (
  <span aria-hidden className="size-1.5 shrink-0 rounded-full" style={{ background: scopeMeta(scope).color }} />
);

export function KindBadge({ kind, compact }: { kind: string; compact?: boolean }) {
  const { label, color, background, icon: Icon, hint } = kindMeta(kind);
  return (
    <span
      title={hint}
      {...(compact && { role: 'img', 'aria-label': label })}
      className="inline-flex h-5 shrink-0 items-center gap-1 rounded-full px-2 text-2xs font-medium whitespace-nowrap"
      style={{ color, background }}
    >
      <Icon size={12} />
      {!compact && label}
    </span>
  );
}

/** What a memory is about; a repository is named as well. */
export function ScopeBadge({ memory }: { memory: { scope: string; scopeId?: string | null } }) {
  const repository = memory.scope === 'repo' ? memory.scopeId?.replace(/^github-com-/, '') : '';
  return (
    <span className="inline-flex h-5 shrink-0 items-center gap-1.5 rounded-full border border-line px-2 text-2xs font-medium whitespace-nowrap text-secondary">
      <ScopeDot scope={memory.scope} />
      {scopeMeta(memory.scope).label}
      {repository && (
        <span title={repository} className="max-w-35 truncate font-normal text-muted">
          · {repository}
        </span>
      )}
    </span>
  );
}

export const PinnedBadge = () => (
  <Badge tone="accent" icon={Pin}>
    Pinned
  </Badge>
);

const STATUS_TONES: Record<string, BadgeTone> = { active: 'success', proposed: 'warning', archived: 'neutral' };

export function StatusPill({ status }: { status: string }) {
  return (
    <Badge tone={lookUp(STATUS_TONES, status)} className="capitalize">
      {status}
    </Badge>
  );
}
