/** A pull request on GitHub, as the review screen shows it. */
import { nameSome } from './names';
import { shorten } from './shorten';

export interface PullRequestDetail {
  number: number;
  state: 'open' | 'draft' | 'merged' | 'closed';
  title: string;
  body: string;
  /** A login; empty for a deleted account. */
  author: string;
  authorAvatarUrl: string;
  reviewDecision: 'approved' | 'changes_requested' | 'pending' | 'none';
  additions: number;
  deletions: number;
  changedFiles: number;
  headRef: string;
  /** The last commit that this describes. Who reviews or merges says it, so that nothing unseen is meant. */
  headSha?: string;
  baseRef: string;
  createdAt?: number;
  updatedAt?: number;
  mergedAt?: number;
  /** Null while GitHub hasn't decided. */
  mergeable: boolean | null;
  draft: boolean;
  url: string;
}

export interface PullRequestFile {
  /** After a rename, the new one. */
  path: string;
  /** Only after a rename. */
  previousPath?: string;
  /** Git's id of what the file holds now. */
  sha?: string;
  /** "added", "removed", "renamed", "copied", "modified", "changed" or another word. */
  status: string;
  additions: number;
  deletions: number;
  /** Hunks without file headers. Empty for a file that is binary, too large, or has no changed lines. */
  patch: string;
  binary: boolean;
}

export interface PullRequestReview {
  id: string;
  author: string;
  authorAvatarUrl: string;
  /** "APPROVED", "CHANGES_REQUESTED", "DISMISSED", "COMMENTED" or "PENDING". */
  state: string;
  body: string;
  submittedAt: number | null;
}

export interface PullRequestComment {
  id: string;
  author: string;
  authorAvatarUrl: string;
  body: string;
  createdAt: number;
  /** Absent for a comment on the conversation. */
  path?: string;
  line?: number;
}

export interface PullRequestCheck {
  name: string;
  /** "unknown" stands for checks that the connection may not read. */
  state: 'passed' | 'failed' | 'pending' | 'unknown';
  description?: string;
  url?: string;
}

/** A check that speaks against a merge: it failed, still runs or can't be read. */
type OpenCheck = Pick<PullRequestCheck, 'name' | 'state'>;

export const openChecks = (checks: PullRequestCheck[]): OpenCheck[] =>
  checks.flatMap(({ name, state }) => (state === 'passed' ? [] : { name, state }));

/** "Failed checks: build, lint. Checks still running: deploy." */
export function openChecksInWords(checks: OpenCheck[]): string {
  const named = (wanted: OpenCheck['state']) =>
    nameSome(checks.flatMap(({ name, state }) => (state === wanted ? shorten(name, 80) : [])));
  const [failed, running] = [named('failed'), named('pending')];
  return [
    failed && `Failed checks: ${failed}.`,
    running && `Checks still running: ${running}.`,
    named('unknown') && 'Not all of its checks can be read.',
  ]
    .filter(Boolean)
    .join(' ');
}

export interface CheckRollup {
  total: number;
  state: 'passed' | 'failed' | 'pending';
  failed: number;
  pending: number;
}

export interface PullRequestReviewer {
  /** The member's own, where they have connected GitHub. */
  login?: string;
  /** "nuvra" or the login. */
  reviewsAs: string;
  canReview: boolean;
}

export interface PullRequestBundle {
  detail: PullRequestDetail;
  files: PullRequestFile[];
  filesTruncated: boolean;
  reviews: PullRequestReview[];
  comments: PullRequestComment[];
  checks: PullRequestCheck[];
  checkRollup: CheckRollup;
  reviewer?: PullRequestReviewer;
  /** Absent unless something came since this person looked last. */
  since?: {
    /** The head that they know. */
    headSha: string;
    /** Such as "new commits came: “Retry once”". */
    news: string;
  };
}

export const REVIEW_VERDICTS = ['approve', 'request_changes', 'comment'] as const;
export type ReviewVerdict = (typeof REVIEW_VERDICTS)[number];

export const MERGE_METHODS = ['squash', 'merge', 'rebase'] as const;
export type MergeMethod = (typeof MERGE_METHODS)[number];

export interface MergeResult {
  merged: boolean;
  /** GitHub's reason, when it didn't merge. */
  message?: string;
}
