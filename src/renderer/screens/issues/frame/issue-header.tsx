import type { ReactNode } from 'react';
import { repoLabel } from '../../../../common/github-repo';
import type { Issue } from '../../../../common/issues';
import { Label } from '../../../kit/label';
import { StatusChip } from './issue-marks';

interface Props {
  issue: Issue;
  caption?: string;
  /** Named after the repository. */
  branch?: string;
  /** The actions at the right. */
  children: ReactNode;
}

export function IssueHeader({ issue, caption, branch, children }: Props) {
  return (
    <header className="mb-5 flex flex-wrap items-start justify-between gap-x-6 gap-y-3 border-b border-line pb-5">
      <div className="min-w-0 flex-1 basis-80">
        {caption && <Label>{caption}</Label>}
        <h1 dir="auto" className="mt-0.5 text-xl font-semibold break-words text-ink">
          {issue.title}
        </h1>
        <p className="mt-2 flex items-center gap-2 text-sm text-muted">
          <StatusChip issue={issue} />
          <span className="truncate">{[repoLabel(issue.repoUrl), branch].filter(Boolean).join(' · ')}</span>
        </p>
      </div>
      <div className="flex flex-wrap items-center gap-2">{children}</div>
    </header>
  );
}
