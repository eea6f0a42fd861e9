import type { AgentBackendOption } from '../workspaces';
import { answer, type Endpoints } from './endpoint';
import { inWorkspace } from './workspace-query';

export const hostedEndpoints = {
  'GET /agent-backends': { waits: true, query: inWorkspace, answer: answer<{ backends: AgentBackendOption[] }>() },
} satisfies Endpoints;
