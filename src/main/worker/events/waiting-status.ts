import type { AgentEvent } from '../../../common/worker';

function causeOf(httpStatus: number): string {
  if (httpStatus === 429) return 'The model’s rate limit is reached';
  if (httpStatus === 401 || httpStatus === 403) return 'The model’s vendor refuses the key or login';
  if (httpStatus >= 500) return 'The model’s vendor is in trouble';
  return httpStatus ? 'The model’s vendor refuses the request' : 'The model can’t be reached';
}

/** The status line of a tool that waits to call its model again. 0 stands for what the tool doesn't say. */
export function retryStatus(httpStatus: number, attempt: number, maxAttempts: number): AgentEvent {
  const code = httpStatus ? ` (${httpStatus})` : '';
  const count = attempt && maxAttempts ? `, ${attempt} of ${maxAttempts}` : '';
  return { kind: 'status', text: `${causeOf(httpStatus)}${code}. Trying again${count}…` };
}

/** The status line of a tool that makes room in its context, which takes a model minutes. */
export const SUMMING_UP: AgentEvent = { kind: 'status', text: 'The conversation has grown long. Summing it up…' };
