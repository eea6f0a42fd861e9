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
import { isAppPath } from '../../../common/app-path';
import type { AskSource } from '../../../common/ask';
import type { SourceRef } from '../../../common/chat';
import { isExternalHref } from '../../api/tab-nav';
import { cn } from '../../lib/cn';
import { Link } from '../../navigation/router';

interface SourceKind {
  label: string;
  icon: LucideIcon;
  tone: string;
}

const MEMORY: SourceKind = { label: 'Memory', icon: BookOpen, tone: 'text-accent' };

export const SOURCE_META: Record<string, SourceKind> = {
  memory: MEMORY,
  event: { label: 'Activity', icon: GitPullRequest, tone: 'text-violet' },
  feature: { label: 'Feature', icon: Boxes, tone: 'text-success' },
  person: { label: 'Person', icon: User, tone: 'text-warning' },
  integration: { label: 'Connected tool', icon: Plug, tone: 'text-orange' },
  room: { label: 'Session', icon: MessageSquareQuote, tone: 'text-success' },
  issue: { label: 'Issue', icon: CircleDot, tone: 'text-orange' },
  selection: { label: 'Selection', icon: MessageSquareQuote, tone: 'text-accent' },
};

export function SourceChip({ source, dimmed = false }: { source: AskSource; dimmed?: boolean }) {
  const { label, icon: Icon, tone } = Object.hasOwn(SOURCE_META, source.kind) ? SOURCE_META[source.kind]! : MEMORY;
  const look = cn(
    'inline-flex h-6 max-w-57.5 items-center gap-1.5 rounded-md border border-line bg-surface px-2 text-xs text-secondary',
    dimmed && 'text-muted opacity-60',
  );
  const content = (
    <>
      <span className="font-mono text-2xs text-muted">[{source.n}]</span>
      <Icon size={12} strokeWidth={1.75} aria-hidden className={cn('shrink-0', tone)} />
      <span className="truncate">{source.title}</span>
    </>
  );
  const title = `${label} · ${source.subtitle}`;
  const { href } = source;
  if (!href || !(isExternalHref(href) || isAppPath(href))) {
    return (
      <span title={title} className={look}>
        {content}
      </span>
    );
  }
  return (
    <Link
      href={href}
      title={title}
      rel="noreferrer"
      className={cn(look, !dimmed && 'transition-colors duration-(--time-hover) hover:bg-control hover:text-ink')}
    >
      {content}
    </Link>
  );
}

/** Replies in a room carry no more of a source than what its chip shows. */
export const asAskSource = ({ n, kind, title, href }: SourceRef): AskSource => ({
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
