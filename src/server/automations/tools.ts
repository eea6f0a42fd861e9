import { z } from 'zod';
import { automationInput, triggerInput } from '../../common/api/automations';
import { skillSentence } from '../../common/skill-sentence';
import { agentTool, type RoomToolSet } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import { conflict, Failure } from '../core/failure';
import { connectionsFor } from '../integrations/connection';
import { personBehind } from '../rooms/person-behind';
import { seatOf } from '../rooms/seat';
import { automationOf } from '../runs/automation-terms';
import { ownText } from '../runs/voices';
import { skillNamed } from '../skills/agent-skills';
import { workspaceOf } from '../workspaces/workspace-of';
import { automationPath } from './automation';
import { createAutomation } from './save';
import { requireEvents } from './save-trigger';
import { eventTypesOf } from './sources/catalog';

export function automationTools(ctx: ServerContext): RoomToolSet {
  const { db } = ctx;

  const listEventTypes = agentTool({
    name: 'plove_list_event_types',
    description:
      'Lists the connections whose events can start an automation, each with its event types and their settings.',
    input: z.object({}),
    effect: 'read',
    call({ orgId, personId }) {
      workspaceOf(db, { id: personId }, orgId);
      const found = connectionsFor(db, orgId, personId).flatMap((connection) => {
        try {
          const events = eventTypesOf(ctx, connection).map(({ slug, description, settings }) => ({
            triggerSlug: slug,
            description,
            settings,
          }));
          return { connectionId: connection.id, name: connection.label, events };
        } catch (error) {
          if (error instanceof Failure) return [];
          throw error;
        }
      });
      return ownText(
        found.length > 0
          ? found
          : 'No connection has events. A person can connect GitHub, Linear or Sentry under Integrations.',
      );
    },
  });

  const create = agentTool({
    name: 'plove_create_automation',
    description:
      'Creates an automation: instructions that a fresh agent with your tool, model and machine follows whenever the trigger fires. That agent has no repository and knows only the prompt. It starts paused, and asks before it writes. The trigger is {kind: "manual"}, {kind: "schedule", rrule: "FREQ=DAILY;BYHOUR=9;BYMINUTE=0", timezone} or {kind: "composio_event", connectionId, triggerSlug, triggerConfig} from plove_list_event_types.',
    input: z.object({
      name: automationInput.shape.name,
      prompt: automationInput.shape.prompt,
      skills: z.array(z.string()).max(20).default([]).describe('The names of skills that it is to follow.'),
      trigger: triggerInput,
    }),
    effect: 'change',
    async call(caller, { name, prompt, skills, trigger }) {
      const { run, personId, orgId, roomId, agentId } = caller;
      // OpenCode calls any tool in plan mode.
      if (run?.mode === 'plan') throw conflict('Automations can’t be created in plan mode. Put it in your plan.');
      const { backend, model_id: modelId, runtime, machine_id, label } = seatOf(db, roomId, agentId);
      const machineId = runtime === 'cloud' ? null : machine_id;
      const wanted = {
        orgId,
        name,
        prompt: [prompt, ...skills.map((skill) => skillSentence(skillNamed(db, caller, skill)))].join('\n\n'),
        mode: 'approval' as const,
        backend,
        modelId,
        machineId,
        triggers: [trigger],
      };
      await requireEvents(ctx, personBehind(db, personId), workspaceOf(db, { id: personId }, orgId).id, trigger);
      const { id } = createAutomation(ctx, personBehind(db, personId), wanted, label);
      return `Created, and paused until a person resumes it. Give them this link: [Open the automation](${automationPath(id)})`;
    },
  });

  return {
    tools: [create, listEventTypes],
    instructions:
      'For work that should happen on a schedule or on an outside event, create an automation with plove_create_automation; plove_list_event_types names the events.',
    origins: ['room'],
    isFor: (run) => !automationOf(run),
  };
}
