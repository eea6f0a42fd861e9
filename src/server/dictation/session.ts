import type { Socket } from 'socket.io';
import { z } from 'zod';
import { type DictationClientEvents, type DictationServerEvents, FINISHING_MS } from '../../common/dictation';
import { orHangUp } from '../core/server';
import { BYTES_PER_MS, type Listener, type Speech } from './speech';

const MAX_MINUTES = 10;
/** A little less than the page waits, so that it gets our sentence. */
const LAST_WORDS_MS = FINISHING_MS - 500;
/** How far the sound may be ahead of the clock: what was recorded while the page connected comes all at once. */
const MAX_LEAD_MS = 30_000;

const block = z.object({ audio: z.string().max(200_000) });

export type DictationSocket = Socket<DictationClientEvents, DictationServerEvents>;

/** The one dictation of a connection. `listen` starts its recogniser, or returns why it can't. */
export function serveDictation(socket: DictationSocket, listen: (speech: Speech) => Listener | string): void {
  const connectedAt = performance.now();
  let state: 'waiting' | 'listening' | 'finishing' | 'over' = 'waiting';
  let listener: Listener | null = null;
  let receivedMs = 0;
  const early: Buffer[] = [];
  let timer = setTimeout(() => void finish(`Voice typing ends after ${MAX_MINUTES} minutes.`), MAX_MINUTES * 60_000);

  function close(): void {
    state = 'over';
    clearTimeout(timer);
    early.length = 0;
    listener?.close();
    listener = null;
  }

  function end(failure?: string): void {
    if (state === 'over') return;
    close();
    if (failure) socket.emit('dictation-error', { message: failure });
    else socket.emit('dictation-ended');
  }

  /** Waits for the last words. `reason` is for an end that the person didn't ask for. */
  async function finish(reason?: string): Promise<void> {
    if (state === 'finishing') return;
    if (!listener) return end(reason);
    state = 'finishing';
    socket.emit('dictation-finishing');
    const lost = () => end('The last words could not be recognised in time.');
    clearTimeout(timer);
    timer = setTimeout(lost, LAST_WORDS_MS);
    await listener.finish().then(() => end(reason), lost);
  }

  function start(): void {
    if (state !== 'waiting') return;
    const started = listen({
      partial: (text) => state !== 'over' && socket.emit('dictation-partial', { text }),
      final: (text) => state !== 'over' && socket.emit('dictation-final', { text }),
      fail: end,
    });
    if (typeof started === 'string') {
      end(started);
      return;
    }
    state = 'listening';
    listener = started;
    if (early.length > 0) listener.hear(Buffer.concat(early.splice(0)));
  }

  function receive(payload: unknown): void {
    const { data } = block.safeParse(payload);
    if (!data || state === 'finishing' || state === 'over') return;
    const bytes = Buffer.from(data.audio, 'base64');
    // Half a sample would turn all that follows into noise.
    const samples = bytes.subarray(0, bytes.length - (bytes.length % 2));
    // Even an empty block takes memory and time.
    receivedMs += Math.max(1, samples.length / BYTES_PER_MS);
    const passedMs = listener ? performance.now() - connectedAt : 0;
    if (receivedMs > passedMs + MAX_LEAD_MS) end('Voice typing got more sound than time has passed.');
    else if (listener) listener.hear(samples);
    else early.push(samples);
  }

  socket.on('dictation-audio', (payload) => orHangUp(socket, () => receive(payload)));
  socket.on('dictation-start', () => orHangUp(socket, start));
  socket.on('dictation-stop', () => void finish());
  socket.on('dictation-abort', close);
  socket.on('disconnect', close);
}
