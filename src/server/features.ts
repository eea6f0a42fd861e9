import { accounts } from './accounts/index';
import { agentTools } from './agent-tools/index';
import { agentWorkspace } from './agent-workspace/index';
import { approvals } from './approvals/index';
import { ask } from './ask/index';
import { automationHistory, automations } from './automations/index';
import type { Feature } from './core/app';
import { dictation } from './dictation/index';
import { dms, movedDms, unreadDms } from './dms/index';
import { docs } from './docs/index';
import { github } from './github/index';
import { hosted } from './hosted/index';
import { integrations } from './integrations/index';
import { issues } from './issues/index';
import { jobs } from './jobs/index';
import { keys } from './keys/index';
import { machines } from './machines/index';
import { memory } from './memory/index';
import { notices } from './notices/index';
import { pictures } from './pictures/index';
import { roomAgents } from './room-agents/index';
import { roomSocket } from './room-socket/index';
import { rooms } from './rooms/index';
import { runs } from './runs/index';
import { site } from './site/index';
import { skills } from './skills/index';
import { spaces } from './spaces/index';
import { swarms } from './swarms/index';
import { uploads } from './uploads/index';
import { workspaces } from './workspaces/index';

/** In the order of starting. Whatever starts runs stands before `hosted`, which ends the lost ones at the start. */
export const features: Feature[] = [
  pictures,
  accounts,
  workspaces,
  keys,
  github,
  notices,
  machines,
  rooms,
  roomAgents,
  roomSocket,
  runs,
  spaces,
  movedDms,
  dms,
  unreadDms,
  approvals,
  uploads,
  agentTools,
  agentWorkspace,
  skills,
  docs,
  integrations,
  dictation,
  memory,
  jobs,
  issues,
  swarms,
  automations,
  automationHistory,
  ask,
  hosted,
  site,
];
