import type { Issue } from '../../../../common/issues';
import { fetchIssue } from '../../../api/issues';
import { keeping } from '../../../lib/keep-unchanged';
import { type Resource, useResource } from '../../../lib/resource';
import { useDraftName } from '../../../state/drafts';

export function useIssue(id: string, every: (issue: Issue | null) => number): Resource<Issue> {
  const issue = useResource(id, keeping(fetchIssue), { every });
  useDraftName(`issue:${id}`, issue.data?.title);
  return issue;
}
