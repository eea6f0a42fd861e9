import { ArrowUpRight, Ban, Check, CircleAlert, Clock, Search } from 'lucide-react';
import type { ReactNode } from 'react';
import type { AskMessage, AskReceipt, AskSource, AskToolStep } from '../../../../common/ask';
import { withoutMarkdownSigns } from '../../../../common/notification-preview';
import { opensSomething } from '../../../api/tab-nav';
import { SourceIcon, SourceLink } from '../../../chat/ardix/sources';
import { Banner } from '../../../kit/banner';
import { Chip } from '../../../kit/chip';
import { Sheet } from '../../../kit/sheet';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { formatLatency, OutcomeBadge } from './outcome-badge';

const CARD = 'rounded-lg border border-line bg-surface px-3 py-2.5';

/** What was searched for one answer, and what was found. */
export function AskReceiptPanel({ message, onClose }: { message: AskMessage; onClose: () => void }) {
  return (
    <Sheet
      open
      onClose={onClose}
      closeLabel="Close receipt"
      className="w-[min(480px,calc(100vw-32px))]"
      title="Why this answer?"
      description="Sources used, tools run, and the exact scope for this question."
      footer={
        <p className="w-full border-t border-line pt-3 text-sm text-muted">
          Retrieval is permission-checked for you. Secrets in known forms are redacted before the answer model sees
          them.
        </p>
      }
    >
      {message.receipt ? (
        <Receipt message={message} receipt={message.receipt} />
      ) : (
        <p className="text-muted">This message has no receipt.</p>
      )}
    </Sheet>
  );
}

function Receipt({ message: { sources, citations }, receipt }: { message: AskMessage; receipt: AskReceipt }) {
  const { outcome, latencyMs, scopes, privateRoomsExcluded: excluded, tools } = receipt;
  return (
    <div className="flex flex-col gap-3">
      <div className="flex items-center gap-2">
        <OutcomeBadge outcome={outcome} />
        <Chip className="tabular-nums">
          <Clock size={12} />
          {formatLatency(latencyMs)}
        </Chip>
      </div>
      <dl className="grid grid-cols-2 gap-2">
        <Tile name="Sources">
          {sources.length} gathered · {citations.length} cited
        </Tile>
        <Tile name="Scope searched">
          <span className="capitalize">{scopes.join(', ') || 'workspace'}</span>
        </Tile>
      </dl>
      {excluded > 0 && (
        <Banner tone="neutral">
          {counted(excluded, 'private session result was', 'private session results were')} excluded by the workspace
          settings.
        </Banner>
      )}
      <h3 className="mt-2 font-medium text-ink">Sources</h3>
      {sources.length === 0 && <p className="text-muted">No sources were retrieved.</p>}
      <ul aria-label="Sources" className="flex flex-col gap-2 empty:hidden">
        {sources.map((source) => (
          <SourceCard key={source.n} source={source} isCited={citations.includes(source.n)} />
        ))}
      </ul>
      <h3 className="mt-2 font-medium text-ink">Tools</h3>
      {tools.length === 0 && <p className="text-muted">No tools were run.</p>}
      <ul aria-label="Tools" className="divide-y divide-line rounded-lg border border-line bg-surface empty:hidden">
        {tools.map((tool, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a receipt never changes, and a name can stand twice
          <ToolRow key={index} tool={tool} />
        ))}
      </ul>
    </div>
  );
}

function Tile({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className={CARD}>
      <dt className="text-xs text-muted">{name}</dt>
      <dd className="truncate font-medium text-ink tabular-nums">{children}</dd>
    </div>
  );
}

function SourceCard({ source, isCited }: { source: AskSource; isCited: boolean }) {
  const { n, kind, title, subtitle, snippet, href, score } = source;
  return (
    // Dimmed by its ground and its tones: less opacity would make the small print unreadable.
    <li className={cn(CARD, !isCited && 'border-dashed bg-transparent')}>
      <SourceLink
        href={href}
        title={title}
        className={cn('group flex items-center gap-1.5 font-medium', isCited ? 'text-ink' : 'text-muted')}
      >
        <span className="font-mono text-xs font-normal text-muted">[{n}]</span>
        <SourceIcon kind={kind} size={14} />
        <span className="truncate group-[a:hover]:underline">{title}</span>
        {opensSomething(href) && <ArrowUpRight size={12} strokeWidth={2} className="shrink-0 text-muted" />}
      </SourceLink>
      <p className="flex justify-between gap-3 text-xs text-faint">
        <span className="truncate">{subtitle}</span>
        <span className="shrink-0 tabular-nums">score {score.toFixed(2)}</span>
      </p>
      <p className={cn('my-1.5 line-clamp-3 text-sm wrap-anywhere', isCited ? 'text-secondary' : 'text-faint')}>
        {withoutMarkdownSigns(snippet)}
      </p>
      <p className={cn('text-xs', isCited ? 'text-success-text' : 'text-muted')}>
        {isCited ? 'Cited in the answer' : 'Retrieved but not cited'}
      </p>
    </li>
  );
}

const STATUS_LOOKS = new Map([
  ['ok', { icon: Check, tone: 'text-success' }],
  ['error', { icon: CircleAlert, tone: 'text-danger' }],
  ['skipped', { icon: Ban, tone: 'text-muted' }],
]);

function ToolRow({ tool: { name, status, detail, count, ms } }: { tool: AskToolStep }) {
  const { icon: Icon, tone } = STATUS_LOOKS.get(status) ?? { icon: Search, tone: 'text-muted' };
  return (
    <li className="flex h-8 items-center gap-2 px-3 text-xs">
      <Icon size={14} role="img" aria-label={status} className={cn('shrink-0', tone)} />
      <span className="max-w-2/5 shrink-0 truncate font-mono text-ink">{name}</span>
      {detail && (
        <span title={detail} className="max-w-1/2 truncate text-muted">
          {detail}
        </span>
      )}
      <span className="ml-auto shrink-0 text-faint tabular-nums">
        {count} · {ms}ms
      </span>
    </li>
  );
}
