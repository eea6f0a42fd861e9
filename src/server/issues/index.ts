import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { originRules } from '../integrations/hub';
import { jobOwners } from '../jobs/owner';
import { usageCounters, usageLimits } from '../keys/usage-counters';
import { memoryPlaces } from '../memory/tags';
import { chatCommands } from '../room-agents/commands';
import { attemptTools } from './attempt-tools';
import { countIssueUsage } from './count-usage';
import { followPullRequests } from './follow-pulls';
import { issueById } from './issue';
import { issueCommand } from './issue-command';
import { lastLists } from './issue-list';
import { notifyOfAbandoned } from './issue-notices';
import { issueRoutes } from './routes';
import { issueRunner } from './runner';
import { issueAdditions, issueMigrations } from './schema';
import { pickupSettings } from './settings';
import { spawnTools } from './spawn-tools';
import { workerTool } from './worker-tool';

/**
 * Tickets that an agent picks up in the background and turns into pull requests. What people do with one is in
 * `actions.ts`; each attempt is a job, and `runner.ts` says what that does and takes in what becomes of it.
 */
export const issues: Feature = {
  name: 'issues',
  migrations: issueMigrations,
  additions: issueAdditions,
  register(api, ctx) {
    jobOwners(ctx).set('issue', issueRunner(ctx));
    originRules(ctx).set('issue', (run) => ({ place: { issueId: run.room_id } }));
    roomTools(ctx).push(attemptTools(ctx), spawnTools(ctx), workerTool(ctx));
    chatCommands(ctx).set('issue', issueCommand(ctx));
    usageCounters(ctx).push((orgId) => countIssueUsage(ctx.db, orgId));
    usageLimits(ctx).push((orgId) => ({ maxConcurrentIssues: pickupSettings(ctx.db, orgId).maxConcurrent }));
    memoryPlaces(ctx).set('issue', (id) => {
      const issue = issueById(ctx.db, id);
      return issue && { orgId: issue.org_id, name: issue.title };
    });
    issueRoutes(api, ctx);
    followPullRequests(ctx);

    ctx.events.on('member-gone', (orgId, personId) => notifyOfAbandoned(ctx, orgId, personId));
    ctx.events.on('workspace-ending', (orgId) => void lastLists(ctx).delete(orgId));
  },
};
