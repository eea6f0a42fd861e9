import { useLayoutEffect, useRef } from 'react';
import type { Issue } from '../../../../common/issues';
import { fetchIssue } from '../../../api/issues';
import { type Resource, useResource } from '../../../lib/resource';
import { useDraftName } from '../../../state/drafts';

const COMPARED = ['updatedAt', 'status', 'writeupMd', 'cursorAgentId', 'prUrl', 'error', 'absence'] as const;

/** An answer that changes nothing keeps the object that is shown, so that its Markdown isn't rendered again. */
export function useIssue(id: string, options?: { every?: number }): Resource<Issue> {
  const shown = useRef<Issue>(null);
  const load = async () => {
    const answer = await fetchIssue(id);
    const held = shown.current;
    return held && COMPARED.every((field) => held[field] === answer[field]) ? held : answer;
  };
  const issue = useResource(id, load, options);
  useDraftName(`issue:${id}`, issue.data?.title);
  useLayoutEffect(() => {
    shown.current = issue.data;
  });
  return issue;
}
