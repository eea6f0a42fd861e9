/*
 * Measures the animated wordmark and the local speech recogniser: the script time of a frame, the
 * frames drawn when nobody needs them, and the wait from the stop of a dictation to its final
 * text. `wordmark` works in a browser page whose frame callbacks are timed, `lastWords` against a
 * test server that is fed a recording at the speed of speech. `run` does them one after the other,
 * so the recogniser takes no processor time from the frames.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { configFromEnv } from '../src/server/core/config';
import { BYTES_PER_MS } from '../src/server/dictation/speech';
import type * as TestServers from '../src/server/testing/server';
import { buildPage } from '../test/built-page';
import { canRecogniseLocally, goForward } from '../test/recorded-speech';
import { openServerModules } from './load/server-modules';

/**
 * `limit` and `ok` are left out when nothing could be measured.
 */
type Figure = { name: string; value: string; limit?: string; ok?: boolean };

const MAX_FRAME_MS = 4;
const MAX_LAST_WORDS_MS = 800;
const ROUNDS = 5;
const BLOCK_MS = 85;
/** Where the recording's last word ends. */
const SPOKEN_MS = 2400;

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)]!;

/** Keeps the time that each animation frame's script takes. */
const TIME_FRAMES = `{
  const request = requestAnimationFrame;
  window.spent = [];
  window.requestAnimationFrame = (draw) => request((now) => {
    const began = performance.now();
    draw(now);
    spent.push(performance.now() - began);
  });
}`;

async function wordmark(): Promise<Figure[]> {
  const built = await buildPage('test/pages/brand');
  try {
    const page = await built.open({ viewport: { width: 856, height: 880 } });
    // This browser passes its software drawing off as a graphics card.
    await page.evaluate('delete window.WebGL2RenderingContext');
    // The wrapper must be in place before `show`, or the frames that the wordmark asks for would
    // go past it.
    await page.evaluate(`${TIME_FRAMES}; brand.show({ garden: true })`);
    // Empties the list, lets `ms` pass and returns the times of the callbacks since, so the length
    // is their number. The pointer swings between 128 and 728 px across, a new position about
    // every 50 ms.
    const framesOf = async (ms: number, { withPointer = false } = {}) => {
      await page.evaluate('spent.length = 0');
      for (const end = Date.now() + ms; Date.now() < end; await sleep(50)) {
        if (withPointer) await page.mouse.move(428 + 300 * Math.sin(Date.now() / 400), 120);
      }
      return (await page.evaluate('spent')) as number[];
    };
    const frame = median(await framesOf(6000, { withPointer: true }));
    // Time for the wordmark to come to rest after the pointer's last move; the idle count starts
    // only then.
    await sleep(9000);
    const idle = (await framesOf(2000)).length;
    await page.evaluate('brand.show({ isTabActive: false })');
    // The pointer moves on purpose: in a hidden tab even that must not bring a frame.
    const hidden = (await framesOf(2000, { withPointer: true })).length;
    return [
      {
        name: 'script of a frame of the wordmark',
        value: `${frame.toFixed(1)} ms`,
        limit: `${MAX_FRAME_MS} ms`,
        ok: frame < MAX_FRAME_MS,
      },
      {
        name: 'its frames once it is left alone, without a graphics card',
        value: `${idle}`,
        limit: '0',
        ok: idle === 0,
      },
      { name: 'its frames in a hidden tab', value: `${hidden}`, limit: '0', ok: hidden === 0 },
    ];
  } finally {
    await built.close();
  }
}

async function lastWords(): Promise<Figure> {
  const name = 'from the stop to the last words of the local recogniser';
  if (!canRecogniseLocally) return { name, value: 'not measured: it is not installed' };
  const modules = await openServerModules();
  const { startTestServer, nextEvent } = await modules.load<typeof TestServers>('testing/server');
  // The speech settings come from an environment with `PATH` alone, so no other variable of this
  // machine has a say in them.
  const server = await startTestServer({ config: { speech: configFromEnv({ PATH: process.env.PATH }).speech } });
  try {
    const person = await server.person('Speaker');
    const sound = goForward();
    const waits: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const socket = await person.socket({}, '/dictation');
      socket.emit('dictation-start');
      const began = performance.now();
      // Sends 29 blocks, each at the moment when its last sound would have been spoken: at 85 ms,
      // 170 ms and so on up to 2465 ms. The waits are reckoned from `began`, so a late block does
      // not delay those after it.
      for (let ms = 0; ms < SPOKEN_MS; ms += BLOCK_MS) {
        await sleep(began + ms + BLOCK_MS - performance.now());
        const block = sound.subarray(ms * BYTES_PER_MS, (ms + BLOCK_MS) * BYTES_PER_MS);
        socket.emit('dictation-audio', { audio: block.toString('base64') });
      }
      // Taken after the last block, so the wait holds only what the recogniser still has to do
      // once the speaker stops.
      const stopped = performance.now();
      socket.emit('dictation-stop');
      await nextEvent(socket, 'dictation-final', 10_000);
      waits.push(performance.now() - stopped);
      socket.disconnect();
    }
    const wait = median(waits);
    return { name, value: `${wait.toFixed(0)} ms`, limit: `${MAX_LAST_WORDS_MS} ms`, ok: wait <= MAX_LAST_WORDS_MS };
  } finally {
    await server.close();
    await modules.close();
  }
}

export const run = async (): Promise<Figure[]> => [...(await wordmark()), await lastWords()];
