import {
  BookOpen,
  Boxes,
  CircleDot,
  GitPullRequest,
  type LucideIcon,
  MessageSquareQuote,
  Plug,
  User,
} from 'lucide-react';
import type { ReactNode } from 'react';
import type { AskSource } from '../../../common/ask';
import type { SourceRef } from '../../../common/chat';
import { opensSomething } from '../../api/tab-nav';
import { cn } from '../../lib/cn';
import { lookUp } from '../../lib/look-up';
import { Link } from '../../navigation/router';

interface SourceKind {
  label: string;
  icon: LucideIcon;
  tone: string;
}

const MEMORY: SourceKind = { label: 'Memory', icon: BookOpen, tone: 'text-accent' };

const SOURCE_META: Record<string, SourceKind> = {
  memory: MEMORY,
  event: { label: 'Activity', icon: GitPullRequest, tone: 'text-violet' },
  feature: { label: 'Feature', icon: Boxes, tone: 'text-success' },
  person: { label: 'Person', icon: User, tone: 'text-warning' },
  integration: { label: 'Connected tool', icon: Plug, tone: 'text-orange' },
  room: { label: 'Session', icon: MessageSquareQuote, tone: 'text-success' },
  issue: { label: 'Issue', icon: CircleDot, tone: 'text-orange' },
  selection: { label: 'Selection', icon: MessageSquareQuote, tone: 'text-accent' },
};

const metaOf = (kind: string): SourceKind => lookUp(SOURCE_META, kind) ?? MEMORY;

export function SourceIcon({ kind, size }: { kind: string; size: number }) {
  const { icon: Icon, tone } = metaOf(kind);
  return <Icon size={size} className={cn('shrink-0', tone)} />;
}

interface SourceLinkProps {
  href?: string | null;
  title: string;
  className: string;
  /** Added when it is a link. */
  linkClassName?: string;
  children: ReactNode;
}

/** Something that Ardix found: a link where its address opens something, else plain text. */
export function SourceLink({ href, className, linkClassName, ...rest }: SourceLinkProps) {
  if (!opensSomething(href)) return <span className={className} {...rest} />;
  const look = cn(className, 'transition-colors duration-(--time-hover)', linkClassName);
  return <Link href={href} rel="noreferrer" className={look} {...rest} />;
}

export function SourceChip({ source, dimmed = false }: { source: AskSource; dimmed?: boolean }) {
  return (
    <SourceLink
      href={source.href}
      title={`${metaOf(source.kind).label} · ${source.subtitle}`}
      className={cn(
        'inline-flex h-6 max-w-57.5 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs text-secondary',
        dimmed && 'dimmed',
      )}
      linkClassName={cn(!dimmed && 'hover:bg-control hover:text-ink')}
    >
      <span className="font-mono text-2xs text-muted">[{source.n}]</span>
      <SourceIcon kind={source.kind} size={12} />
      <span dir="auto" className="truncate">
        {source.title}
      </span>
    </SourceLink>
  );
}

/** Replies in a room carry no more of a source than what its chip shows. */
const asAskSource = ({ n, kind, title, href }: SourceRef): AskSource => ({
  n,
  kind,
  id: null,
  title,
  subtitle: kind,
  snippet: '',
  href,
  at: null,
  score: 0,
  used: true,
});

export function ArdixSourceRow({ sources }: { sources?: SourceRef[] }) {
  if (!sources?.length) return null;
  return (
    <div className="mt-2 flex flex-wrap gap-1.5">
      {sources.map((source) => (
        <SourceChip key={`${source.kind} ${source.n}`} source={asAskSource(source)} />
      ))}
    </div>
  );
}
