import { draftGuards } from '../agent-tools/drafts';
import { roomTools } from '../agent-tools/tools';
import type { Feature } from '../core/app';
import { docAuthors } from '../docs/tools';
import { eventSource } from '../integrations/event-source';
import { originRules } from '../integrations/hub';
import { jobOwners } from '../jobs/owner';
import { usageCounters } from '../keys/usage-counters';
import { machineLink } from '../machines/link';
import { automationOf, isRestricted } from '../runs/automation-terms';
import { runById } from '../runs/run';
import { oldRows } from '../workspaces/old-rows';
import { automationById } from './automation';
import { automationClock } from './clock';
import { countAutomationUsage } from './count-usage';
import { goOnWithout, goOnWithoutWithdrawn, outsideRules } from './decisions';
import { pollSoon, switchOffTriggersOf } from './feeds';
import { freshAgents } from './fresh-agent';
import { followSkill } from './lost-skills';
import { notifyOfUnsent, pauseAutomationsOf } from './pause-orphans';
import { endAutomationsIn } from './remove';
import { managedAutomation } from './rights';
import { automationRoutes } from './routes';
import { automationAdditions, automationMigrations, historyMigrations } from './schema';
import { eventTypesOf, triggerTypeOf } from './sources/catalog';
import { automationTools } from './tools';
import { endAutomationRun } from './transitions';
import { wakeClock } from './wake';

const ACTS_UNASKED =
  'The agent’s tool acted without asking first, so the automation’s mode can’t hold and the run was stopped. Update the tool, or choose another.';

/**
 * Instructions that an agent follows on a schedule or on an outside event, with no window open.
 *
 * `clock.ts` does whatever is due: `schedules.ts` and `feeds.ts` make runs of times and events, `dispatch.ts` starts those
 * that wait, on a session's agent (`room-agent.ts`) or as a job (`fresh-agent.ts`), and `transitions.ts` ends them.
 */
export const automations: Feature = {
  name: 'automations',
  migrations: automationMigrations,
  additions: automationAdditions,
  register(api, ctx) {
    const { db, events } = ctx;
    automationClock(ctx);
    automationRoutes(api, ctx);
    // A delivery that failed can still be sent again, and asks the settings to whom.
    oldRows(ctx).push({
      table: 'automation_runs',
      at: 'created_at',
      changes: [
        `UPDATE automation_runs SET event = NULL,
           settings = json_remove(settings, '$.prompt', '$.skills', '$.files')
         WHERE seq > @from AND seq <= @upto AND step IS NULL`,
        `UPDATE automation_turns SET prompt = '' WHERE run_id IN (
           SELECT id FROM automation_runs WHERE seq > @from AND seq <= @upto AND step IS NULL)`,
      ],
    });
    jobOwners(ctx).set('automation', freshAgents(ctx));
    originRules(ctx).set('automation', (agentRun) => outsideRules(ctx, agentRun));
    roomTools(ctx).push(automationTools(ctx));
    usageCounters(ctx).push((orgId) => countAutomationUsage(db, orgId));
    eventSource(ctx).typesOf = (connection) => eventTypesOf(ctx, connection).map(triggerTypeOf);
    docAuthors(ctx).automation = (agentRun) => {
      const { id, name } = automationOf(agentRun)!;
      return { label: name, automation: { id, name } };
    };
    draftGuards(ctx).push((person, agentRun) => {
      // What a deleted automation left in a room falls to the room.
      const automation = automationById(db, automationOf(agentRun)?.id ?? '');
      if (automation) managedAutomation(db, person, automation.id);
    });

    const wake = () => wakeClock(ctx);
    machineLink(ctx).events.on('ready', wake);
    for (const event of ['run-ended', 'machine-changed', 'machine-removed'] as const) events.on(event, wake);
    events.on('acted-unasked', (agentRunId) => {
      const agentRun = runById(db, agentRunId)!;
      if (isRestricted(agentRun))
        endAutomationRun(ctx, automationOf(agentRun)!.runId, { status: 'failed', error: ACTS_UNASKED });
    });
    events.on('connection-changed', (id) => pollSoon(ctx, id));
    events.on('held-calls-void', (id, why) => goOnWithout(ctx, id, why));
    events.on('tools-withdrawn', (orgId) => goOnWithoutWithdrawn(ctx, orgId));
    events.on('connection-removed', (id) => switchOffTriggersOf(ctx, id));
    events.on('skill-changing', (id) => followSkill(ctx, id));
    events.on('member-gone', (orgId, personId) => notifyOfUnsent(ctx, orgId, personId));
    events.on('member-gone', (orgId, personId) => pauseAutomationsOf(ctx, orgId, personId));
    events.on('workspace-ending', (orgId) => endAutomationsIn(ctx, orgId));
  },
};

export const automationHistory: Feature = { name: 'automation-history', migrations: historyMigrations, register() {} };
