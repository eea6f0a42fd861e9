import { accounts } from './accounts/family';
import { agentTools } from './agent-tools/family';
import { agentWorkspace } from './agent-workspace/family';
import { approvals } from './approvals/family';
import type { Family } from './core/app';
import { dictation } from './dictation/family';
import { hosted } from './hosted/family';
import { integrations } from './integrations/family';
import { keys } from './keys/family';
import { machines } from './machines/family';
import { notices } from './notices/family';
import { pictures } from './pictures/family';
import { rooms } from './rooms/family';
import { runs } from './runs/family';
import { site } from './site/family';
import { skills } from './skills/family';
import { uploads } from './uploads/family';
import { workspaces } from './workspaces/family';

/** Everything that the server answers. */
export const families: Family[] = [
  pictures,
  accounts,
  workspaces,
  keys,
  notices,
  machines,
  rooms,
  runs,
  approvals,
  uploads,
  agentTools,
  agentWorkspace,
  skills,
  integrations,
  dictation,
  hosted,
  site,
];
