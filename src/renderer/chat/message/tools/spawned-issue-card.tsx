/*
 * Draws a batch of filed issues as a card: a heading with their number, one link per issue, and a
 * footer for tickets that were skipped or failed. The batch arrives ready-made from
 * `spawned-issues.ts`, and the card holds no state. The heights of header and rows are fixed, and
 * `spawnedCardHeight` there counts on them (60 pixels per issue), so the two must change together.
 */
import { ArrowRight, CircleDot } from 'lucide-react';
import { memo } from 'react';
import { issueStatusLabel } from '../../../../common/issues';
import { issueHref } from '../../../navigation/issue-href';
import { Link } from '../../../navigation/router';
import { AgentBadge } from '../../../widgets/machines/agent-badge';
import type { SpawnedBatch, SpawnedIssue } from './spawned-issues';

/**
 * Zero does occur: a batch with only skipped or failed tickets still gets a card.
 */
function heading(count: number): string {
  if (count === 0) return 'No new issues';
  return count === 1 ? 'Created an issue' : `Created ${count} issues`;
}

/**
 * `memo` compares the batch by reference, so it spares a render only while the caller passes the
 * same object.
 */
export const SpawnedIssueCard = memo(function SpawnedIssueCard({ batch }: { batch: SpawnedBatch }) {
  // With 3 skipped and 2 errors the footer reads "3 already imported · 2 failed"; the dot needs
  // both. The error texts themselves are in the tooltip, one per line.
  const { issues, skipped, errors } = batch;
  return (
    <section className="mb-2 max-w-140 divide-y divide-line overflow-hidden rounded-lg border border-line bg-surface">
      <header className="flex h-9 items-center gap-1.5 px-3 text-sm whitespace-nowrap">
        <CircleDot size={14} className="shrink-0 text-muted" />
        <span className="font-medium text-ink">{heading(issues.length)}</span>
        <span className="truncate text-muted">· runs headless and opens a PR</span>
        <Link href="/issues" className="ml-auto text-accent-text hover:underline">
          All issues
        </Link>
      </header>
      {issues.map((issue) => (
        <IssueLink key={issue.id} {...issue} />
      ))}
      {skipped + errors.length > 0 && (
        <p className="px-3 py-1.5 text-sm text-muted">
          {skipped > 0 && `${skipped} already imported`}
          {skipped > 0 && errors.length > 0 && ' · '}
          {errors.length > 0 && (
            <span title={errors.join('\n')} className="text-danger-text">
              {errors.length} failed
            </span>
          )}
        </p>
      )}
    </section>
  );
});

/**
 * `toIssue` fills in title and backend, while identifier, model and status may be missing.
 */
function IssueLink({ id, identifier, title, backend, modelId, status }: SpawnedIssue) {
  // The id comes from a tool's output, so the address is built by `issueHref`, which encodes it,
  // and not by joining strings.
  return (
    <Link
      href={issueHref(id)}
      className="flex h-15 items-center gap-3 px-3 transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50"
    >
      <span className="min-w-0 flex-1">
        <span dir="auto" className="block truncate font-medium text-ink">
          {identifier && <span className="mr-2 font-mono text-sm font-normal text-muted">{identifier}</span>}
          {title}
        </span>
        <span className="mt-0.5 flex items-center gap-2 text-sm whitespace-nowrap text-muted">
          <AgentBadge backend={backend} modelId={modelId} />
          {issueStatusLabel(status)}
        </span>
      </span>
      <ArrowRight size={14} strokeWidth={2} className="shrink-0 text-faint" />
    </Link>
  );
}
