import type { AskFeedback, AskRequest, askEndpoints } from '../../common/api/ask';
import type { AskSettings, AskStreamEvent } from '../../common/ask';
import type { EditedFrom } from '../../common/fingerprint';
import { client } from './client';
import { apiFetch, segment } from './request';
import { authHeaders } from './token';

const call = client<typeof askEndpoints>();

export const ASK_FAILED = 'Ask failed';

export const fetchAskSettings = (orgId: string) => call('GET /ask-nuvra/:orgId/settings', { params: { orgId } });

export const saveAskSettings = (orgId: string, body: Partial<AskSettings> & { editedFrom: EditedFrom }) =>
  call('PATCH /ask-nuvra/:orgId/settings', { params: { orgId }, body });

export const fetchAskThreads = async (orgId: string) =>
  (await call('GET /ask-nuvra/:orgId/threads', { params: { orgId } })).threads ?? [];

export const fetchAskThread = (orgId: string, threadId: string) =>
  call('GET /ask-nuvra/:orgId/threads/:threadId', { params: { orgId, threadId } });

export const deleteAskThread = (orgId: string, threadId: string) =>
  call('DELETE /ask-nuvra/:orgId/threads/:threadId', { params: { orgId, threadId } });

export const fetchAskDigest = (orgId: string) => call('GET /ask-nuvra/:orgId/digest', { params: { orgId } });

export const fetchAskAudit = async (orgId: string) =>
  (await call('GET /ask-nuvra/:orgId/audit', { params: { orgId } })).rows ?? [];

export const sendAskFeedback = (orgId: string, messageId: string, body: AskFeedback) =>
  call('POST /ask-nuvra/:orgId/messages/:messageId/feedback', { params: { orgId, messageId }, body });

export async function fetchAmbientDecisions(roomId: string, limit: number) {
  const request = { params: { roomId }, query: { limit }, fallback: 'Failed to load ambient decisions' };
  return (await call('GET /rooms/:roomId/spaces/ambient-decisions', request)).decisions ?? [];
}

/** Null for a frame without data, and for one that can't be read. */
function eventIn(frame: string): AskStreamEvent | null {
  const data = frame.split('\n').flatMap((line) => (line.startsWith('data:') ? line.slice(5).trimStart() : []));
  try {
    return JSON.parse(data.join('\n')) || null;
  } catch {
    return null;
  }
}

/** Posts a question and reads its answer as server-sent events. Resolves when the server closes the stream. */
export async function streamAsk(
  orgId: string,
  body: AskRequest,
  onEvent: (event: AskStreamEvent) => void,
  signal: AbortSignal,
): Promise<void> {
  const response = await apiFetch(`/ask-nuvra/${segment(orgId)}/ask`, {
    method: 'POST',
    headers: { Accept: 'text/event-stream', ...(await authHeaders()) },
    body,
    signal,
    fallback: ASK_FAILED,
    failure: 'quiet',
  });
  if (!response.body) throw new Error(ASK_FAILED);
  const reader = response.body.getReader();
  const decoder = new TextDecoder();
  let unfinished = '';
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    const frames = (unfinished + decoder.decode(read.value, { stream: true })).split('\n\n');
    unfinished = frames.pop()!;
    for (const frame of frames) {
      const event = eventIn(frame);
      if (event) onEvent(event);
    }
  }
}
