import { notificationPreview } from '../../common/notification-preview';
import type { ServerContext } from '../core/app';
import type { NewNotice } from '../notices/notice';
import { notify } from '../notices/notify';
import { roleIn } from '../workspaces/workspace-of';
import type { IssueRow } from './issue';

const MAX_SHOWN = 200;

export function notifyCreator(ctx: ServerContext, issue: IssueRow, notice: Pick<NewNotice, 'kind' | 'title' | 'body'>) {
  if (!issue.creator_id || !roleIn(ctx.db, issue.org_id, issue.creator_id)) return;
  notify(ctx, [issue.creator_id], {
    ...notice,
    body: notificationPreview(notice.body, MAX_SHOWN),
    roomName: 'Issues',
    href: `/issues/${issue.id}`,
    orgId: issue.org_id,
    subjectId: issue.id,
  });
}
