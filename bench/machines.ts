/*
 * Measures how long the Machines screen blocks its page while 200 connected machines report, and
 * how many cards it draws again. The machines are bare sockets that use the signed-in owner's
 * token, so no worker runs behind them. Each measurement sends new disk figures and waits until
 * the cards show them, first for three machines and then for all.
 */
import { join } from 'node:path';
import { io, type Socket } from 'socket.io-client';
import { signIn, startDesktopApp } from '../e2e/desktop-app';
import { WORKER_PROTOCOL, type WorkerReadyPayload } from '../src/common/worker';
import { personByEmail } from '../src/server/accounts/people';
import { issueToken } from '../src/server/accounts/tokens';
import { openDatabase } from '../src/server/core/database';
import { longestTask, painted } from './support/long-tasks';

const MACHINES = 200;
const MAX_TASK_MS = 50;
const GIB = 1024 ** 3;
const OWNER = { email: 'owner@example.com', name: 'Owner' };

const TOOLS = (['cursor', 'claude', 'codex', 'opencode'] as const).map((id) => ({ id, label: id, installed: true }));
const stats = (freeGib: number) => ({
  disk: { path: '/', totalBytes: 500 * GIB, freeBytes: freeGib * GIB, usedBytes: (500 - freeGib) * GIB },
  memoryTotalBytes: 16 * GIB,
  memoryFreeBytes: 8 * GIB,
  cpuCount: 8,
  uptimeSec: 3600,
  reportedAt: Date.now(),
});

const ready = (id: string): WorkerReadyPayload => ({
  workerId: id,
  machineName: id,
  os: 'linux',
  arch: 'x64',
  client: 'cli',
  agents: TOOLS,
  stats: stats(300),
  maxConcurrent: 4,
  protocol: WORKER_PROTOCOL,
  activeRuns: [],
  activeRoomId: null,
  busy: false,
});

const CARDS = `[...document.querySelectorAll('div:has(> button[aria-label^="vm-"])')]`;
/** React gives an element new props whenever its component has rendered, whether or not the DOM changes. */
const PROPS = `${CARDS}.map((card) => card[Object.keys(card).find((key) => key.startsWith('__reactProps'))])`;
/**
 * Script for the page, not for this process. It looks every 200 ms until enough cards show the
 * text, and has no end of its own if they never do.
 */
const untilCards = (count: number, text: string) =>
  `while (${CARDS}.filter((card) => card.textContent.includes('${text}')).length < ${count}) {
    await new Promise((next) => setTimeout(next, 200));
  } ${painted}`;

/**
 * A time of 0 stands for no long task at all. With 63.4 the figure reads 63 ms and fails the limit
 * of 50.
 */
const taskFigure = (name: string, ms: number) => ({
  name: `longest task ${name}`,
  value: ms ? `${ms.toFixed(0)} ms` : 'none over 50 ms',
  limit: `${MAX_TASK_MS} ms`,
  ok: ms <= MAX_TASK_MS,
});

/** The Machines screen with a fleet that is online and reports. */
export async function run() {
  const app = await startDesktopApp();
  const sockets: Socket[] = [];
  try {
    await signIn(app, OWNER);
    // Only after the sign-in is there a person with this address to issue a token for.
    const db = openDatabase(join(app.home, 'server', 'server.db'));
    const token = issueToken(db, personByEmail(db, OWNER.email)!.id);
    db.close();
    for (let n = 0; n < MACHINES; n++) {
      const socket = io(`${app.serverUrl}/worker`, { auth: { token }, transports: ['websocket'], forceNew: true });
      sockets.push(socket);
      socket.emit('worker:ready', ready(`vm-${n}`));
      // The machines join one by one, each waiting for its settings before the next connects.
      await new Promise((done) => socket.once('worker:settings', done));
    }
    const page = await app.page();
    await page.locator('nav').getByText('Machines', { exact: true }).click();
    await page.evaluate(`(async () => { ${untilCards(MACHINES, '300 GB free')} })()`);

    async function report(count: number, freeGib: number) {
      // Keeps the props objects of this moment in the page. They are compared by identity below,
      // so a card counts as redrawn even if its new props hold equal values.
      await page.evaluate(`void (window.drawn = new Set(${PROPS}))`);
      for (const socket of sockets.slice(0, count)) socket.emit('worker:info', { stats: stats(freeGib) });
      const ms = await longestTask(page, untilCards(count, `${freeGib} GB free`));
      return { ms, redrawn: await page.evaluate<number>(`${PROPS}.filter((props) => !drawn.has(props)).length`) };
    }
    // Each report needs a figure that the cards don't show yet, here 200 after the first 300, and
    // then 100. With the same one again, the wait would be over before anything was drawn.
    const few = await report(3, 200);
    const all = await report(MACHINES, 100);
    return [
      taskFigure(`of a poll that changes 3 of ${MACHINES} machines`, few.ms),
      { name: 'cards that it redraws', value: String(few.redrawn), limit: '3', ok: few.redrawn <= 3 },
      taskFigure('of a poll that changes them all', all.ms),
    ];
  } finally {
    for (const socket of sockets) socket.disconnect();
    await app.close();
  }
}
