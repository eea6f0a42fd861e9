/*
 * Describes two requests of a room: an upload, whose missing `mime` becomes an empty text and
 * which answers with a chat attachment, and the list of an agent's artifacts.
 */
import { z } from 'zod';
import type { ChatAttachment } from '../chat';
import { answer, type Endpoints } from './endpoint';
import { fileText } from './file-text';

export interface AgentArtifact {
  path: string;
  name: string;
  sizeBytes: number;
}

export const uploadEndpoints = {
  'POST /rooms/:id/uploads': {
    body: z.object({ name: z.string(), mime: z.string().default(''), data: fileText }),
    answer: answer<{ attachment: ChatAttachment }>(),
  },
  'GET /rooms/:id/agents/:agentId/artifacts': { answer: answer<{ artifacts: AgentArtifact[] }>() },
} satisfies Endpoints;
