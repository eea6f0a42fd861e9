import { useState } from 'react';
import type { MergeMethod, PullRequestFile, ReviewVerdict } from '../../../../common/pull-requests';
import { mergeIssuePullRequest, submitIssuePullRequestReview } from '../../../api/issues';
import { useAction } from '../../../lib/use-action';
import { useDraft } from '../../../state/drafts';
import { EMPTY_REVIEW, hasText, isOnFileOf, withoutSent } from './review-draft';

export const useReviewDraft = (issueId: string) => useDraft(`issue:${issueId}:review`, EMPTY_REVIEW);

export type Review = ReturnType<typeof useReview>;

/** The review that is being written, and the two requests that end it. Each lasts until `reload` has shown its effect. */
export function useReview(issueId: string, reload: () => Promise<void>, onMerged: () => void) {
  const draft = useReviewDraft(issueId);
  const [notice, setNotice] = useState('');
  const submitting = useAction(issueId, 'Failed to submit review');
  const merging = useAction(issueId, 'Failed to merge pull request');
  const [presses, setPresses] = useState(0);
  const begin = () => {
    setPresses(presses + 1);
    setNotice('');
    submitting.setError('');
    merging.setError('');
  };

  const submitReview = (verdict: ReviewVerdict, files: PullRequestFile[]) => {
    begin();
    const sent = { ...draft.value, comments: draft.value.comments.filter((comment) => isOnFileOf(files, comment)) };
    const body = sent.text.trim();
    const comments = sent.comments
      .filter(hasText)
      .map(({ path, line, body }) => ({ path, line, side: 'RIGHT' as const, body: body.trim() }));
    if (!body && comments.length === 0) return submitting.setError('Write a review comment before submitting.');
    void submitting.run(async () => {
      const { postedAs } = await submitIssuePullRequestReview(issueId, { verdict, body, comments });
      draft.change((draft) => withoutSent(draft, sent));
      setNotice(
        postedAs === 'nuvra'
          ? 'Review posted as Nuvra (GitHub does not allow approving your own pull request).'
          : 'Review submitted.',
      );
      await reload();
    });
  };

  const merge = (method: MergeMethod) => {
    begin();
    void merging.run(async () => {
      const { merged, message } = await mergeIssuePullRequest(issueId, method);
      const refusal = message || 'GitHub did not merge the pull request.';
      setNotice(merged ? `Merged with ${method}. The issue is now done.` : refusal);
      if (merged) onMerged();
      await reload();
    });
  };

  return {
    draft,
    notice,
    /** Tells a repeated sentence from the one before. */
    presses,
    error: submitting.error || merging.error,
    submitReview,
    isSubmitting: submitting.pending,
    merge,
    isMerging: merging.pending,
  };
}
