/** A review that is being written. */
import type { PullRequestFile } from '../../../../common/pull-requests';
import { typedSince } from '../../../lib/typed-since';

export interface PendingLineComment {
  id: string;
  path: string;
  /** In the new version of the file. */
  line: number;
  body: string;
}

export interface ReviewDraft {
  text: string;
  comments: PendingLineComment[];
}

export const EMPTY_REVIEW: ReviewDraft = { text: '', comments: [] };

/** One for each line. */
export function addPendingComment(draft: ReviewDraft, path: string, line: number): ReviewDraft {
  const id = `${path}:${line}`;
  if (draft.comments.some((comment) => comment.id === id)) return draft;
  return { ...draft, comments: [...draft.comments, { id, path, line, body: '' }] };
}

export const hasText = ({ body }: PendingLineComment): boolean => body.trim() !== '';

/** GitHub refuses a whole review for one comment on a file that has left the pull request. */
export const isOnFileOf = (files: PullRequestFile[], comment: PendingLineComment): boolean =>
  files.some(({ path }) => path === comment.path);

/** What is left of a draft once `sent`, an earlier state of it, has been posted. */
export function withoutSent(draft: ReviewDraft, sent: ReviewDraft): ReviewDraft {
  return {
    text: typedSince(draft.text, sent.text),
    comments: draft.comments.flatMap((comment) => {
      const before = sent.comments.find(({ id }) => id === comment.id);
      if (!before) return comment;
      const body = typedSince(comment.body, before.body);
      return body ? { ...comment, body } : [];
    }),
  };
}
