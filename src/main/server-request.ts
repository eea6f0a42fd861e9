/**
 * One request to the workspace server. Whatever keeps an answer from coming is told in a sentence that can be shown
 * as it is; an answer that says no is an answer.
 */
export async function serverRequest(url: string, timeoutMs: number, init: RequestInit = {}): Promise<Response> {
  try {
    return await fetch(url, { ...init, signal: AbortSignal.timeout(timeoutMs) });
  } catch (error) {
    const late = error instanceof Error && error.name === 'TimeoutError';
    throw new Error(late ? "The server didn't answer in time." : "The server can't be reached.", { cause: error });
  }
}
