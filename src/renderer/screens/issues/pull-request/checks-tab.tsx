import { Check, Shield, X } from 'lucide-react';
import type { CheckRollup, PullRequestBundle, PullRequestCheck } from '../../../../common/pull-requests';
import { isExternalHref } from '../../../api/tab-nav';
import { Panel } from '../../../kit/panel';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { Link } from '../../../navigation/router';

function summaryOf({ total, state, failed, pending }: CheckRollup): string {
  if (total === 0) return 'No checks reported for this commit.';
  if (state === 'passed') return 'All checks passed';
  return state === 'failed' ? `${counted(failed, 'check')} failed` : `${counted(pending, 'check')} running`;
}

export function ChecksTab({ checks, checkRollup }: Pick<PullRequestBundle, 'checks' | 'checkRollup'>) {
  return (
    <Panel className="divide-y divide-line">
      <p className="flex h-10 items-center gap-2.5 px-4 font-medium text-ink">
        <Shield size={14} className="text-muted" />
        {summaryOf(checkRollup)}
      </p>
      {checks.length === 0 && <p className="px-4 py-2.5 text-muted">Nothing to show.</p>}
      {checks.map(({ name, state, description, url }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two checks can have one name
        <div key={index} className="flex h-9 items-center gap-2.5 px-4 text-ui">
          <CheckIcon state={state} />
          <span className="truncate text-ink">{name}</span>
          {description && (
            <span title={description} className="hidden flex-1 truncate text-muted @2xl:block">
              {description}
            </span>
          )}
          {url && isExternalHref(url) && (
            <Link href={url} className="ml-auto text-accent-text hover:underline">
              Details
            </Link>
          )}
        </div>
      ))}
    </Panel>
  );
}

function CheckIcon({ state }: Pick<PullRequestCheck, 'state'>) {
  const Icon = state === 'passed' ? Check : state === 'failed' && X;
  return (
    <span role="img" aria-label={state} title={state} className="flex size-3.5 shrink-0 items-center justify-center">
      {Icon ? (
        <Icon size={14} strokeWidth={2} className={state === 'passed' ? 'text-success' : 'text-danger'} />
      ) : (
        <span className={cn('size-2 rounded-full', state === 'pending' ? 'animate-live bg-muted' : 'bg-line-strong')} />
      )}
    </span>
  );
}
