import { setImmediate as nextTurn } from 'node:timers/promises';
import { personById } from '../../accounts/people';
import type { Database } from '../../core/database';
import { transaction } from '../../core/transaction';
import { type IssueRow, issueById } from '../../issues/issue';
import { maskSecrets } from '../../masking/mask-secrets';
import { optionsOf } from '../../memory/settings';
import { searchAside } from '../../search/search';
import { indexText } from '../../search/search-index';
import { dayOf } from '../../search/words';
import {
  askIndex,
  boundsOf,
  type Found,
  hasWords,
  isWithin,
  NO_WORDS,
  ONLY_THIS_ROOM,
  type Search,
  type StepResult,
  skipped,
  subtitleOf,
  type Weights,
} from '../found';
import { issueIndex } from '../issue-index';
import { STATES } from '../states';

const MAX_TEXT = 12_000;
const SLICE_MS = 8;

const creatorOf = (db: Database, { creator_id }: IssueRow) => personById(db, creator_id ?? '')?.name;
const read = (text: string | null) => maskSecrets(text?.slice(0, 2 * MAX_TEXT) ?? '').slice(0, MAX_TEXT);

/** The store marks each issue whose texts change. Answers whether it got through them all. */
function indexStaleIssues(db: Database, orgId: string): boolean {
  const until = performance.now() + SLICE_MS;
  const takeNext = db.prepare<[string], { seq: number; issue_id: string }>(
    `UPDATE indexed_issues SET is_stale = 0
     WHERE seq = (SELECT seq FROM indexed_issues WHERE org_id = ? AND is_stale = 1) RETURNING seq, issue_id`,
  );
  do {
    const stale = takeNext.get(orgId);
    if (!stale) return true;
    const issue = issueById(db, stale.issue_id)!;
    indexText(issueIndex(db, orgId), stale.seq, {
      title: maskSecrets(issue.title),
      body: `${read(issue.description)}\n${read(issue.writeup_md)}`,
      about: [creatorOf(db, issue), dayOf(issue.created_at), issue.linear_key].join(' '),
    });
  } while (performance.now() < until);
  return false;
}

/** Undefined where it was deleted, or is of another time or person than is asked for. */
export function foundIssue(asking: Search, issueId: string, similarity: number, weights: Weights): Found | undefined {
  const { db } = asking.ctx;
  const issue = issueById(db, issueId);
  if (!issue || !isWithin(boundsOf(asking), issue.finished_at ?? issue.created_at, issue.creator_id)) return undefined;
  const [title, who, at] = [maskSecrets(issue.title), creatorOf(db, issue), issue.finished_at ?? issue.created_at];
  const isReverted = issue.pull_end === 'reverted';
  const passages = [
    { text: read(issue.description) || title, who, personId: issue.creator_id, at: issue.created_at },
    {
      text: [issue.status === 'failed' && issue.error, read(issue.writeup_md)].filter(Boolean).join('\n'),
      who: 'Writeup',
      at,
      isUndone: isReverted || issue.pull_end === 'closed' || (issue.status === 'cancelled' && issue.pr_url !== null),
    },
  ];
  return {
    kind: 'issue',
    id: issue.id,
    title,
    subtitle: subtitleOf(asking, `Issue, ${isReverted ? STATES.undone : issue.status.replace('_', ' ')}`, who, at),
    href: `/issues/${issue.id}`,
    at,
    score: similarity,
    passages: passages.filter(({ text }) => text.trim()),
    weights,
    places: ['shared'],
    deed: { personId: issue.creator_id, did: 'filed the issue', what: title },
  };
}

export async function issueStep(asking: Search): Promise<StepResult> {
  const { ctx, reach, intent, signal } = asking;
  if (reach.isOnlyRoom) return skipped(ONLY_THIS_ROOM);
  if (!hasWords(intent)) return skipped(NO_WORDS);
  const { db } = ctx;
  const { orgId } = reach;
  while (!transaction(ctx, () => indexStaleIssues(db, orgId))) await nextTurn(null, { signal });
  // Counted before, the words of those that were only indexed just now would be unknown.
  const { question, threshold } = await askIndex(issueIndex(db, orgId), { ...asking, asked: undefined });
  const idAt = db.prepare<[number], string>('SELECT issue_id FROM indexed_issues WHERE seq = ?').pluck();
  const hits = await searchAside(question, {
    rows: 'indexed_issues i',
    where: 'i.org_id = @orgId',
    params: { orgId },
    limit: reach.options.maxSources,
    threshold,
    rerank: optionsOf(db, orgId).rerank,
  });
  const found = hits.flatMap(
    ({ rowid, similarity }) => foundIssue(asking, idAt.get(rowid) ?? '', similarity, question) ?? [],
  );
  return { found };
}
