/*
 * Draws the overview tab from one loaded object: four figures, then cards for scopes, kinds,
 * repositories and recent runs, and a short explanation of how memory works. It keeps no state and
 * loads nothing itself; until the parent has the data it shows placeholders. ByScope and ByKind
 * both take pairs of code and count, but the first scales its bar to the sum and the second to the
 * largest count. The figure for proposals doubles as a button that leads to the learned tab.
 */
import { GitBranch } from 'lucide-react';
import type { KnowledgeOverview } from '../../../../common/memory';
import { EmptyHint } from '../../../kit/empty-hint';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { Skeleton } from '../../../kit/skeleton';
import { StatCard } from '../../../kit/stat-card';
import { timeAgo } from '../../../lib/time-ago';
import { kindMeta, ScopeDot, scopeMeta } from '../../../widgets/memory/memory-badges';
import { repoLabel } from '../../../widgets/memory/memory-labels';
import { ReceiptRow } from './receipt-row';
import type { KnowledgeTab } from './tabs';

/**
 * The list is cut in the order it arrives, so with 11 repositories the last three are left out.
 */
const MAX_REPOS = 8;
/**
 * Shared by the placeholders and the real figures, so the columns don't jump when the data
 * arrives. The wider layout depends on the width of the surrounding container, which is the tab
 * panel, and not on the window.
 */
const STATS = 'grid grid-cols-2 gap-3 @3xl:grid-cols-4';
/**
 * Stands in when no scope has a count, so the card still lists four scopes with 0 instead of being
 * blank.
 */
const NOTHING_YET = ['shared', 'repo', 'room', 'user'].map((scope): [string, number] => [scope, 0]);
/**
 * A function because one sentence depends on whether the workspace has its own key. The entries
 * are shown in the order they are written here, with each property name as the heading.
 */
const howItWorks = (hasService: boolean) => ({
  'Read by context':
    'Session runs read workspace + room + matching repo (personal memory only in sessions that nobody but its author can open). Issues read workspace + repo + issue. Swarms read workspace + repo + swarm.',
  'Remembers automatically': `Finished runs, issues and swarms are saved to room and repo memory, and agents save facts they learn. Secrets in known forms are removed first${hasService ? '; Supermemory extracts, updates and de-duplicates the facts' : ''}.`,
  'People stay in control':
    "Pinned memories always win. Forget anything wrong from Learned and it won't come back. Every run leaves a receipt of what it used.",
});

interface Props {
  /**
   * Null until the first load is done, which shows the placeholders.
   */
  overview: KnowledgeOverview | null;
  onOpenTab: (tab: KnowledgeTab) => void;
}

export function Overview({ overview, onOpenTab }: Props) {
  // Everything below reads the overview without checks, so this has to return first.
  if (!overview) {
    return (
      <div className={STATS}>
        {[0, 1, 2, 3].map((n) => (
          <Skeleton key={n} className="h-23 rounded-lg" />
        ))}
      </div>
    );
  }
  const { counts, usage, settings, repos, recentReceipts } = overview;
  // Turned into pairs here because both the length check and ByScope need a list.
  const scopeCounts = Object.entries(counts.byScope);
  // The review figure takes the warning colour from the first proposal on; at 0 it has no accent.
  // The whole card is wrapped in a button, so a click anywhere on it opens the learned tab.
  return (
    <div className="flex flex-col gap-3">
      <div className={STATS}>
        <StatCard label="Active memories" value={counts.active} hint="Searchable by agent runs" />
        <button
          type="button"
          onClick={() => onOpenTab('learned')}
          className="grid rounded-lg text-left *:transition-colors *:duration-(--time-hover) hover:*:border-line-strong"
        >
          <StatCard
            label="Needs review"
            value={counts.proposed}
            accent={counts.proposed > 0 ? 'var(--color-warning-text)' : undefined}
            hint="See what Nuvra learned →"
          />
        </button>
        <StatCard label="Memory operations" value={usage.total} hint={`This month · ${usage.month}`} />
        <StatCard
          label="Last updated"
          value={timeAgo(settings.epochUpdatedAt)}
          hint={`${settings.epoch} changes so far`}
        />
      </div>
      <div className="grid grid-cols-1 gap-3 @3xl:grid-cols-2">
        <ByScope counts={scopeCounts.length > 0 ? scopeCounts : NOTHING_YET} />
        <ByKind counts={Object.entries(counts.byKind)} />
        <SettingsCard
          title="Repositories"
          description="Repo-bound memory injects only when a session, issue, or swarm targets the matching repo."
        >
          {repos.length === 0 && <Nothing title="No repository memory" />}
          {repos.slice(0, MAX_REPOS).map((repo) => (
            <div key={repo.repoKey} className="flex h-10 items-center gap-2 px-4 text-ui">
              <GitBranch size={14} className="shrink-0 text-muted" />
              <span className="min-w-0 flex-1 truncate text-ink">{repoLabel(repo)}</span>
              <span className="text-muted tabular-nums">{repo.count}</span>
            </div>
          ))}
        </SettingsCard>
        <SettingsCard title="Recent runs" description="Latest memory receipts across rooms, issues, and swarms.">
          {recentReceipts.length === 0 ? (
            <Nothing title="No memory use" />
          ) : (
            <ul className="max-h-110 divide-y divide-line overflow-y-auto">
              {recentReceipts.map((receipt) => (
                <ReceiptRow key={receipt.id} r={receipt} />
              ))}
            </ul>
          )}
        </SettingsCard>
      </div>
      <SettingsCard title="How the brain works">
        <dl className="grid gap-x-6 gap-y-3 px-4 py-3.5 @lg:grid-cols-3">
          {Object.entries(howItWorks(settings.keySource === 'org')).map(([title, text]) => (
            <div key={title}>
              <dt className="text-ui font-medium text-ink">{title}</dt>
              <dd className="mt-0.5 text-sm text-muted">{text}</dd>
            </div>
          ))}
        </dl>
      </SettingsCard>
    </div>
  );
}

/**
 * Gives the cards for repositories, recent runs and kinds the same empty state, with the padding
 * that a bare hint would lack inside a card.
 */
const Nothing = ({ title }: { title: string }) => (
  <SettingsBlock>
    <EmptyHint inCard title={title} />
  </SettingsBlock>
);

/**
 * The shape that Object.entries gives, so the counts of the overview can be passed without mapping
 * them.
 */
type Counts = { counts: [code: string, count: number][] };

/**
 * One bar split into parts, with a legend below. The bar is hidden from screen readers because the
 * legend gives the same counts as text.
 */
function ByScope({ counts }: Counts) {
  // A sum of 0 becomes 1, as dividing by it would give NaN for a width. Counts of 3 and 1 add up
  // to 4 and fill 75% and 25% of the bar; four zeros fill 0% each.
  const total = counts.reduce((sum, [, count]) => sum + count, 0) || 1;
  return (
    <SettingsCard title="Where memory lives" description="Active memories by container tag scope.">
      <SettingsBlock>
        <div aria-hidden className="flex h-1.5 overflow-hidden rounded-full bg-control">
          {counts.map(([scope, count]) => (
            <div key={scope} style={{ width: `${(count / total) * 100}%`, background: scopeMeta(scope).color }} />
          ))}
        </div>
        <dl className="grid grid-cols-3 gap-x-4 gap-y-3">
          {counts.map(([scope, count]) => (
            <div key={scope}>
              <dt className="flex items-center gap-1.5 text-sm text-muted">
                <ScopeDot scope={scope} />
                {scopeMeta(scope).label}
              </dt>
              <dd className="pl-3 text-lg font-medium text-ink tabular-nums">{count}</dd>
            </div>
          ))}
        </dl>
      </SettingsBlock>
    </SettingsCard>
  );
}

/**
 * A bar for each kind, the largest first. The list is sorted into a copy, which leaves the prop
 * untouched, and kinds with equal counts keep the order they came in.
 */
function ByKind({ counts }: Counts) {
  // The leading 1 guards two cases: without it an empty list would give -Infinity, and a list of
  // zeros would divide by 0. Counts of 10 and 4 give bars of 100% and 40%, so the top kind fills
  // its row however many there are.
  const largest = Math.max(1, ...counts.map(([, count]) => count));
  return (
    <SettingsCard title="By kind">
      {counts.length === 0 ? (
        <Nothing title="No memories" />
      ) : (
        <SettingsBlock className="gap-2">
          {counts
            .toSorted(([, a], [, b]) => b - a)
            .map(([kind, count]) => {
              // The name and the bar share one colour, which ties them together across the row.
              const { label, color } = kindMeta(kind);
              return (
                <div key={kind} className="flex items-center gap-3 text-ui">
                  <span className="w-18 shrink-0 font-medium" style={{ color }}>
                    {label}
                  </span>
                  <div aria-hidden className="h-1 flex-1 overflow-hidden rounded-full bg-control">
                    <div
                      className="h-full rounded-full"
                      style={{ width: `${(count / largest) * 100}%`, background: color }}
                    />
                  </div>
                  <span className="w-10 text-right text-muted tabular-nums">{count}</span>
                </div>
              );
            })}
        </SettingsBlock>
      )}
    </SettingsCard>
  );
}
