import type { AskDigest, AskDigestItem } from '../../../../common/ask';
import { SourceLink } from '../../../chat/ardix/sources';
import { Markdown } from '../../../content/markdown/markdown';
import { Badge } from '../../../kit/badge';
import { AgentMark } from '../../../kit/brand/agent-mark';
import { Button } from '../../../kit/button';

const WEEK_QUESTION = 'What changed this week and what needs my attention?';
const SHOWN_ITEMS = 4;

export function DigestCard({ digest, onAsk }: { digest: AskDigest; onAsk: (question: string) => void }) {
  const { summary, period, highlights, needsYou } = digest;
  if (!summary && highlights.length + needsYou.length === 0) return null;
  return (
    <section aria-label="Daily digest" className="@container rounded-lg border border-line bg-surface px-4 py-3">
      <header className="flex items-center gap-2">
        <AgentMark size={20} />
        <h2 className="font-medium text-ink">Daily digest</h2>
        {period && <Badge>{period}</Badge>}
        <Button size="sm" variant="ghost" className="-mr-2 ml-auto" onClick={() => onAsk(WEEK_QUESTION)}>
          Ask about this week →
        </Button>
      </header>
      {summary && <Markdown byAgent content={summary} className="mt-1.5 text-base text-secondary" />}
      <div className="mt-3 grid auto-cols-fr gap-x-8 gap-y-3 empty:hidden @xl:grid-flow-col">
        <DigestColumn title="Recent activity" items={highlights} />
        <DigestColumn title="Needs you" items={needsYou} />
      </div>
    </section>
  );
}

function DigestColumn({ title, items }: { title: string; items: AskDigestItem[] }) {
  if (items.length === 0) return null;
  return (
    <div className="min-w-0">
      <h3 className="mb-0.5 text-sm font-medium text-muted">{title}</h3>
      {items.slice(0, SHOWN_ITEMS).map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a digest never changes while it is shown
        <DigestRow key={index} item={item} />
      ))}
    </div>
  );
}

function DigestRow({ item: { label, title, href } }: { item: AskDigestItem }) {
  return (
    <SourceLink
      href={href}
      title={title}
      className="-mx-2 flex h-8 items-center gap-2.5 rounded-md px-2 text-secondary"
      linkClassName="hover:bg-control hover:text-ink"
    >
      <span className="w-25 shrink-0 truncate rounded-xs bg-control px-1 py-px text-center text-2xs font-medium text-muted uppercase">
        {label}
      </span>
      <span dir="auto" className="truncate">
        {title}
      </span>
    </SourceLink>
  );
}
