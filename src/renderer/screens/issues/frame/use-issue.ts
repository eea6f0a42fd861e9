import type { Issue } from '../../../../common/issues';
import { fetchIssue } from '../../../api/issues';
import { type Resource, useResource } from '../../../lib/resource';
import { useDraftName } from '../../../state/drafts';

const COMPARED = ['updatedAt', 'status', 'writeupMd', 'cursorAgentId', 'prUrl', 'error', 'absence'] as const;

/** An answer that changes nothing keeps the object that is shown, so that its Markdown isn't rendered again. */
async function load(id: string, held: Issue | null): Promise<Issue> {
  const answer = await fetchIssue(id);
  return held && COMPARED.every((field) => held[field] === answer[field]) ? held : answer;
}

export function useIssue(id: string, every: (issue: Issue | null) => number): Resource<Issue> {
  const issue = useResource(id, load, { every });
  useDraftName(`issue:${id}`, issue.data?.title);
  return issue;
}
