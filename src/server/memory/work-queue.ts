import type { ServerContext } from '../core/app';
import { alarm } from '../core/timers';

const RETRY_MS = 60_000;

/**
 * Works off what is stored, one piece at a time. `next` names the piece that is due first; a piece that throws is tried
 * again later. The function that it answers has it look again.
 */
export function workQueue<Piece extends { due_at: number }>(
  ctx: ServerContext,
  next: (ctx: ServerContext) => Piece | undefined,
  work: (ctx: ServerContext, piece: Piece) => Promise<void>,
): () => void {
  let isBusy = false;
  const lookIn = alarm(ctx, look);

  async function look(): Promise<void> {
    let waitMs = 0;
    isBusy = true;
    try {
      const piece = next(ctx);
      if (piece && piece.due_at <= Date.now()) await work(ctx, piece);
      else waitMs = piece ? piece.due_at - Date.now() : Number.POSITIVE_INFINITY;
    } catch (error) {
      if (ctx.isOpen()) console.error('[server] memory', error);
      waitMs = RETRY_MS;
    }
    isBusy = false;
    lookIn(waitMs);
  }

  return () => {
    if (!isBusy) lookIn(0);
  };
}
