import { nameSome } from '../../common/names';
import { notificationPreview } from '../../common/notification-preview';
import { personById } from '../accounts/people';
import type { ServerContext } from '../core/app';
import type { JobRow } from '../jobs/job';
import type { NewNotice } from '../notices/notice';
import { notify } from '../notices/notify';
import { isManager, membersOf, roleIn } from '../workspaces/workspace-of';
import type { IssueRow } from './issue';

const MAX_SHOWN = 200;

/** Tells whoever filed the issue; if they have left the workspace, whoever started the attempt. */
export function notifyPeople(
  ctx: ServerContext,
  issue: IssueRow,
  job: JobRow,
  notice: Pick<NewNotice, 'kind' | 'title' | 'body'>,
) {
  const personId = [issue.creator_id, job.person_id].find((id) => id && roleIn(ctx.db, issue.org_id, id));
  if (!personId) return;
  notify(ctx, [personId], {
    ...notice,
    body: notificationPreview(notice.body, MAX_SHOWN),
    roomName: 'Issues',
    href: `/issues/${issue.id}`,
    orgId: issue.org_id,
    subjectId: issue.id,
  });
}

/**
 * The attempts that somebody has started end when they leave the workspace. Where nobody else is told of it, those who
 * manage the workspace are, once for all of them.
 */
export function notifyOfAbandoned(ctx: ServerContext, orgId: string, personId: string): void {
  const issues = ctx.db
    .prepare<string[], IssueRow>(
      `SELECT i.* FROM issues i JOIN jobs j ON j.id = i.job_id
       WHERE i.org_id = ? AND j.person_id = ? AND j.ended_at IS NULL ORDER BY i.created_at`,
    )
    .all(orgId, personId)
    .filter(({ creator_id }) => !creator_id || !roleIn(ctx.db, orgId, creator_id));
  const [first] = issues;
  if (!first) return;
  const name = personById(ctx.db, personId)?.name ?? 'Whoever started them';
  const isOne = issues.length === 1;
  const titles = issues.map(({ title }) => `“${title}”`);
  const managers = membersOf(ctx, orgId).flatMap((member) => (isManager(member) ? member.userId : []));
  notify(ctx, managers, {
    kind: 'run_failed',
    title: isOne ? `Stopped: ${first.title}` : `${issues.length} issues have stopped`,
    body: `${name} had started ${isOne ? 'it' : nameSome(titles)} and is no longer in the workspace. Start ${isOne ? 'it' : 'them'} again to have the work go on.`,
    roomName: 'Issues',
    href: isOne ? `/issues/${first.id}` : '/issues',
    orgId,
    ...(isOne && { subjectId: first.id }),
  });
}
