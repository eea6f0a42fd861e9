import { Failure } from '../../core/failure';

/** What went wrong with somebody else's server, in our own words: never the body of its answer. */
export class OutsideError extends Failure {
  constructor(
    sentence: string,
    /** The status that the server answered with, where it answered. */
    readonly httpStatus?: number,
    /** The request never reached it. */
    private readonly hasNotArrived = false,
  ) {
    super(502, sentence);
  }

  /** Whether the server may have done all the same what it was asked for. */
  get leavesDoubt(): boolean {
    return !this.hasNotArrived && (this.httpStatus === undefined || this.httpStatus >= 500);
  }
}

export const NO_MCP = 'There is no MCP server at this address.';
const NO_ANSWER_IN_TIME = 'The server didn’t answer in time.';

export function statusError(status: number): OutsideError {
  if (status === 401 || status === 403)
    return new OutsideError(`The server refused the credential (${status}).`, status);
  if (status < 400) return new OutsideError('The server redirects to another address. Connect that one.', status);
  if (status === 404 || status === 405) return new OutsideError(NO_MCP, status);
  return new OutsideError(`The server answered with status ${status}.`, status);
}

/** `work`, unless the signal aborts first. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

/** Runs `work` with a signal that aborts with an `OutsideError`: after `ms`, or with `cancel`. */
export async function withDeadline<T>(
  ms: number,
  work: (signal: AbortSignal) => Promise<T>,
  cancel?: AbortSignal,
): Promise<T> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new OutsideError(NO_ANSWER_IN_TIME)), ms);
  const abort = () => limit.abort(new OutsideError('The call was cancelled before its answer came.'));
  if (cancel?.aborted) abort();
  cancel?.addEventListener('abort', abort, { once: true });
  try {
    return await unlessAborted(work(limit.signal), limit.signal);
  } finally {
    clearTimeout(timer);
    cancel?.removeEventListener('abort', abort);
  }
}
