import type { ServerContext } from './app';

async function attempt(ctx: ServerContext, work: () => unknown): Promise<void> {
  try {
    await work();
  } catch (error) {
    // What a server that stops cuts off is left to the next one.
    if (ctx.isOpen()) console.error('[server] timer', error);
  }
}

/**
 * Does something as soon as the server listens, since an app may be open for minutes only, and then again and again, never
 * twice at once. What fails is tried the next time.
 */
export function every(ctx: ServerContext, ms: number, work: () => unknown): void {
  let isBusy = false;
  const look = async () => {
    if (isBusy || !ctx.isOpen()) return;
    isBusy = true;
    await attempt(ctx, work);
    isBusy = false;
  };
  ctx.events.once('listening', look);
  const timer = setInterval(look, ms).unref();
  ctx.onClose(() => clearInterval(timer));
}

/** Computers sleep and clocks are set, which a timer doesn't notice. */
const MAX_WAIT_MS = 60_000;

/** One timer over stored times. Whoever knows when the next falls due sets it, in place of what it was set to before. */
export function alarm(ctx: ServerContext, look: () => unknown): (ms: number) => void {
  let timer: NodeJS.Timeout | undefined;
  ctx.onClose(() => clearTimeout(timer));
  return (ms) => {
    clearTimeout(timer);
    if (ctx.isOpen()) timer = setTimeout(attempt, Math.max(0, Math.min(ms, MAX_WAIT_MS)), ctx, look).unref();
  };
}
