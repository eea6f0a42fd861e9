/*
 * Compares what a step costs early and late in a chat of 3,000 steps, as processor time, bytes
 * sent and the delay of a key press. A played tool on a second machine produces the steps, and
 * that machine reaches the server through a line that counts its bytes. Two windows of 200 steps
 * are watched while keys are typed, and the late one may cost only a little more than the early
 * one.
 */
import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { composerIn, openRoom, send } from '../e2e/agent-app';
import { signIn, startDesktopApp } from '../e2e/desktop-app';
import { startLine } from './support/line';
import { type OtherMachine, startOtherMachine } from './support/other-machine';
import { playClaude, shown } from './support/played-claude';

const STEPS = 3000;
const BEGUN = 200;
const WATCHED = 200;
const MAX_TIMES = 1.2;
/** A key that just missed one waits for the next. */
const FRAME_MS = 1000 / 60;
const KEY_EVERY_MS = 200;
const PIECE_MS = 15;

/** The processor time of a process with all its threads, in milliseconds. */
function cpuOf(pid: number): number {
  // The process name stands in brackets and may itself hold spaces or brackets, so the fields are
  // counted from the last ') '. The first one after it is the state, and the 12th and 13th are
  // user and system time in ticks. At 100 ticks a second a tick is 10 ms: 250 and 50 ticks make
  // 3,000 ms.
  const [user, system] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ').slice(11);
  return (Number(user) + Number(system)) * 10;
}

/** From each press of a key until the window has drawn what it did. */
const NOTE_KEYS = `{
  window.keys = [];
  addEventListener('keydown', ({ timeStamp }) =>
    requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp))), true);
}`;

async function meterOf(page: Page) {
  const session = await page.context().newCDPSession(page);
  let bytes = 0;
  session.on('Network.webSocketFrameReceived', ({ response }) => (bytes += response.payloadData.length));
  session.on('Network.loadingFinished', ({ encodedDataLength }) => (bytes += encodedDataLength));
  // Without these two calls the session delivers no network events and no metrics.
  await session.send('Network.enable');
  await session.send('Performance.enable');
  return {
    bytes: () => bytes,
    async cpu() {
      const { metrics } = await session.send('Performance.getMetrics');
      // The metric is in seconds, the figures from /proc are in milliseconds.
      return metrics.find(({ name }) => name === 'ProcessTime')!.value * 1000;
    },
  };
}

async function typeUntil(page: Page, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    await page.keyboard.press('q');
    await delay(KEY_EVERY_MS);
  }
}

/** In the best quarter of the time: other programs can only add to what we cost. */
function slowestTenth(times: number[]): number {
  // The times are cut into quarters in the order they came and sorted only within each. Of 60
  // times, a quarter has 15 and index 13 is taken, the second slowest. Five times make quarters of
  // 2, 2, 1 and 0, and the empty one is dropped.
  const length = Math.ceil(times.length / 4);
  const quarters = [0, 1, 2, 3].map((n) => times.slice(n * length, (n + 1) * length).sort((a, b) => a - b));
  return Math.min(...quarters.flatMap((quarter) => quarter[Math.floor(quarter.length * 0.9)] ?? []));
}

/** What a step costs at the end of a long run, against its beginning, in a chat that stays open. */
export async function run() {
  const app = await startDesktopApp();
  const line = await startLine(app.serverUrl);
  const tool = await playClaude(app.home);
  let machine: OtherMachine | undefined;
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    machine = await startOtherMachine(app, line.url, tool.script);
    await openRoom(app, 'All day', [{ label: 'Bolt', backend: 'claude-code', machineId: machine.id }]);
    const page = await app.page();
    const meter = await meterOf(page);
    await page.evaluate(NOTE_KEYS);
    await send(page, 'Work until the evening');

    // Shared by all calls of playUntil, so each goes on where the last one stopped.
    let step = 0;
    async function playUntil(end: number, pieceMs = 0): Promise<void> {
      for (; step < end; step++) {
        await tool.step(step, pieceMs);
        // It may not run ahead of what people see.
        if (step % 100 === 99) await shown(page, step);
      }
    }
    async function totals() {
      return {
        page: await meter.cpu(),
        host: cpuOf(app.pids.host!),
        server: cpuOf(app.pids.server!),
        worker: cpuOf(machine!.pid),
        toServer: line.bytesUp,
        toWindow: meter.bytes(),
      };
    }
    async function watch() {
      await page.evaluate('keys.length = 0');
      await composerIn(page).click();
      const before = await totals();
      const played = playUntil(step + WATCHED, PIECE_MS);
      const typing = new AbortController();
      const typed = typeUntil(page, typing.signal);
      // Typing lasts as long as the steps do. The last key must be through before the totals are
      // read again, hence the second wait.
      await played;
      typing.abort();
      await typed;
      const after = await totals();
      // Removes the typed letters, so that the late window also starts with an empty composer.
      await composerIn(page).fill('');
      const perStep = (name: keyof typeof after) => (after[name] - before[name]) / WATCHED;
      return { keys: slowestTenth(await page.evaluate<number[]>('keys')), perStep };
    }

    // Steps 0 to 199 warm up, 200 to 399 are the early window, and 2,800 to 2,999 the late one.
    await playUntil(BEGUN);
    const early = await watch();
    await playUntil(STEPS - WATCHED);
    const late = await watch();

    // The slack keeps small figures from failing on noise: 10 ms at first allows 13 ms later, and
    // for keys, with a frame as slack, about 28.7 ms.
    const compare = (name: string, before: number, now: number, unit: 'ms' | 'KB', slack = 1) => ({
      name,
      value: `${(now / before).toFixed(2)} times (${now.toFixed(1)} ${unit}, at first ${before.toFixed(1)})`,
      limit: `${MAX_TIMES} times`,
      ok: now <= before * MAX_TIMES + slack,
    });
    const cpu = (name: 'page' | 'host' | 'server' | 'worker') =>
      compare(`processor time of the ${name} for a step`, early.perStep(name), late.perStep(name), 'ms');
    const bytes = (way: 'server' | 'window', name: 'toServer' | 'toWindow') =>
      compare(`bytes to the ${way} for a step`, early.perStep(name) / 1000, late.perStep(name) / 1000, 'KB');
    return [
      compare('a key press while words stream in, slowest tenth', early.keys, late.keys, 'ms', FRAME_MS),
      ...(['page', 'host', 'server', 'worker'] as const).map(cpu),
      bytes('server', 'toServer'),
      bytes('window', 'toWindow'),
    ];
  } finally {
    // Still undefined if signing in or starting the machine failed.
    machine?.stop();
    tool.close();
    line.close();
    await app.close();
  }
}
