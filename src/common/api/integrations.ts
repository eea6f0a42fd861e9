import { z } from 'zod';
import type { InstantApp, InstantTool, RoomInstantState } from '../hosted-apps';
import { answer, type Endpoints } from './endpoint';

export const integrationEndpoints = {
  'GET /integrations/:orgId/instant/apps': {
    query: z.object({ q: z.string().optional() }),
    answer: answer<{ apps: InstantApp[] }>(),
  },
  'GET /integrations/:orgId/instant/apps/:toolkit/tools': {
    answer: answer<{ tools: InstantTool[]; priceLabel?: string }>(),
  },
  'GET /integrations/:orgId/rooms/:roomId/instant': { answer: answer<RoomInstantState>() },
  'PUT /integrations/:orgId/rooms/:roomId/instant': {
    body: z.object({ toolkit: z.string(), enabled: z.boolean() }),
    answer: answer<RoomInstantState>(),
  },
} satisfies Endpoints;
