import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { perServer } from '../core/per-server';

const running = perServer(() => new Map<AbortController, { subject: string; ended: Promise<void> }>());

/** Runs an answer that `stopAnswers` can end. `subject` is its conversation or its room. */
export function underWay(
  ctx: ServerContext,
  subject: string,
  work: (signal: AbortSignal) => Promise<void>,
): Promise<void> {
  const stop = new AbortController();
  const ended = work(stop.signal)
    .catch((error) => console.error('[server] ask', error))
    .finally(() => running(ctx).delete(stop));
  running(ctx).set(stop, { subject, ended });
  return ended;
}

/** Ends those of one subject, or all, with a sentence for whoever waits for them. */
export async function stopAnswers(ctx: ServerContext, sentence: string, only?: string): Promise<void> {
  const meant = [...running(ctx)].filter(([, { subject }]) => only === undefined || subject === only);
  for (const [stop] of meant) stop.abort(new Failure(409, sentence));
  await Promise.all(meant.map(([, { ended }]) => ended));
}

/** What people are told went wrong: why it was stopped, else the error itself. The server's own troubles are logged. */
export function causeOf(error: unknown, signal: AbortSignal): unknown {
  if (signal.aborted) return signal.reason;
  if (!(error instanceof Failure)) console.error('[server] ask', error);
  return error;
}
