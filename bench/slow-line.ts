/*
 * Measures how long an agent's words take to show in a window while a terminal fills the same slow
 * connection. The app reaches the server through an adjustable line, whereas the other machine
 * connects to the server directly, so the window's side alone is slowed. A played agent then
 * speaks one step at a time, and the median wait is compared with a limit for each kind of line.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { openRoom, send } from '../e2e/agent-app';
import { signIn, startDesktopApp } from '../e2e/desktop-app';
import { openPanelTab, panelOf, terminalShows, typeLine } from '../e2e/panel-steps';
import { startServerProcess } from './load/server-process';
import { startLine } from './support/line';
import { type OtherMachine, startOtherMachine } from './support/other-machine';
import { playClaude, shown } from './support/played-claude';
import { median } from './support/timing';

/**
 * `limit` is in seconds, `delayMs` in milliseconds.
 */
const LINES = [
  { name: 'at home', mbits: 10, delayMs: 15, limit: 1 },
  { name: 'on a train', mbits: 1.5, delayMs: 50, limit: 1.5 },
];
/** Until the line and its ends hold as much as they ever do. */
const PRINTING_MS = 5000;
/**
 * Odd, so that the median is one of the measured times.
 */
const WORDS = 5;

/** How long what an agent says takes to a window whose line is full of what a terminal of another machine prints. */
export async function run() {
  const home = mkdtempSync(join(tmpdir(), 'nuvra-bench-'));
  const server = await startServerProcess(join(home, 'server'));
  const line = await startLine(server.url);
  const app = await startDesktopApp({ serverUrl: line.url });
  const tool = await playClaude(app.home);
  let machine: OtherMachine | undefined;
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    machine = await startOtherMachine(app, server.url, tool.script);
    await openRoom(app, 'Slow line', [{ label: 'Bolt', backend: 'claude-code', machineId: machine.id }]);
    const page = await app.page();
    await send(page, 'Work');
    await openPanelTab(page, 'Terminal');
    await panelOf(page).getByText('Connected').waitFor();
    // `yes` prints without end, so the terminal keeps sending through all measurements.
    await typeLine(page, 'yes "A long build tells each file that it has made"');
    await terminalShows(page, 'each file');

    // Counts on from one line to the next. Starting again at 0 would look for words that the page
    // shows already.
    let step = 0;
    const figures = [];
    for (const { name, mbits, delayMs, limit } of LINES) {
      // Changes the line while it is in use; the app, the agent and the terminal stay as they are.
      Object.assign(line, { mbits, delayMs });
      await delay(PRINTING_MS);
      const times: number[] = [];
      while (times.length < WORDS) {
        const start = performance.now();
        // The clock starts before the agent is told to speak and stops once the page shows this
        // step.
        await tool.step(step, 0);
        await shown(page, step);
        times.push((performance.now() - start) / 1000);
        step++;
      }
      const seconds = median(times);
      figures.push({
        name: `an agent's words pass a printing terminal ${name} (${mbits} Mbit/s)`,
        value: `${seconds.toFixed(1)} s`,
        limit: `${limit} s`,
        ok: seconds <= limit,
      });
    }
    return figures;
  } finally {
    // Undefined if signing in or starting the machine failed, while the rest has to be closed all
    // the same.
    machine?.stop();
    tool.close();
    await app.close();
    line.close();
    await server.stop();
    rmSync(home, { recursive: true, force: true });
  }
}
