// Loaded into the server's process before the server: tells how long its thread was held without a break, and by what.
import { realpathSync } from 'node:fs';
import { createRequire } from 'node:module';
import { monitorEventLoopDelay, performance } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';

// The built server has packages of its own.
const server = realpathSync(new URL('../../dist/newest/node/server.js', import.meta.url));
const Sqlite = createRequire(server)('better-sqlite3');

const delay = monitorEventLoopDelay({ resolution: 1 });
delay.enable();
let busy = performance.eventLoopUtilization();
let slowest = { ms: 0, sql: '' };

const sample = new Sqlite(':memory:').prepare('SELECT 1');
const statements = Object.getPrototypeOf(sample);
for (const name of ['all', 'get', 'run']) {
  const original = statements[name];
  statements[name] = function (...values) {
    const start = performance.now();
    try {
      return original.apply(this, values);
    } finally {
      const ms = performance.now() - start;
      if (ms > slowest.ms) slowest = { ms, sql: this.source };
    }
  };
}

/** For the loop to count the delay that has just ended, and to begin anew after a reset. */
const TURNS_MS = 5;

/** Each answer is about the time since the last. */
process.on('message', async () => {
  await sleep(TURNS_MS);
  const now = performance.eventLoopUtilization();
  const held = { heldMs: delay.max / 1e6, slowest, busy: performance.eventLoopUtilization(now, busy).utilization };
  delay.reset();
  busy = now;
  slowest = { ms: 0, sql: '' };
  await sleep(TURNS_MS);
  process.send(held);
});
