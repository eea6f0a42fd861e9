import type { ServerContext } from '../core/app';

/** Computers sleep and clocks are set. */
const MAX_WAIT_MS = 60_000;

/**
 * Works off what is stored, one piece at a time. `next` names the piece that is due first; a piece that throws is tried
 * again later. The function that it answers has it look again.
 */
export function workQueue<Piece extends { due_at: number }>(
  ctx: ServerContext,
  next: () => Piece | undefined,
  work: (piece: Piece) => Promise<void>,
): () => void {
  let timer: NodeJS.Timeout | undefined;
  let isBusy = false;
  let isClosed = false;

  function lookIn(ms: number): void {
    clearTimeout(timer);
    if (!isBusy && !isClosed) timer = setTimeout(look, Math.max(0, Math.min(ms, MAX_WAIT_MS))).unref();
  }

  async function look(): Promise<void> {
    let waitMs: number | null = 0;
    isBusy = true;
    try {
      const piece = next();
      if (piece && piece.due_at <= Date.now()) await work(piece);
      else waitMs = piece ? piece.due_at - Date.now() : null;
    } catch (error) {
      if (!isClosed) console.error('[server] memory', error);
      waitMs = MAX_WAIT_MS;
    }
    isBusy = false;
    if (waitMs !== null) lookIn(waitMs);
  }

  ctx.onClose(() => {
    isClosed = true;
    clearTimeout(timer);
  });
  return () => lookIn(0);
}
