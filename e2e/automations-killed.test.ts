/*
 * Kills a server process again and again around the moment its scheduled automations fall due, and
 * checks that no due time is lost or run twice. The test opens the server's own database file to
 * make the triggers due and to count what came of them, while changes that should wake the server
 * go through its API.
 */
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openDatabase } from '../src/server/core/database';
import { createStandInHome } from '../test/stand-in-home';
import { startServerProcess } from './server-process';

const KILLS = 20;
/** Enough for a kill to fall between two of them. */
const RULES = 40;
const DAY_MS = 24 * 60 * 60_000;

test('a server that is killed around a due time gives each time one run and one notice', {
  timeout: 400_000,
}, async () => {
  const home = createStandInHome();
  const server = await startServerProcess(join(home.path, 'server'));
  const db = openDatabase(join(home.path, 'server', 'server.db'));
  onTestFinished(() => {
    db.close();
    server.stop();
    home.remove();
  });
  // Its own times lie far ahead; the test makes others due.
  const rrule = 'FREQ=YEARLY;INTERVAL=10';
  const rule = {
    prompt: 'Tell me.',
    mode: 'auto',
    backend: 'cursor',
    notificationOnly: true,
    triggers: [{ kind: 'schedule', rrule, timezone: 'UTC', misfirePolicy: 'run_once' }],
    actions: [{ type: 'notify', recipients: 'owner', channels: ['in_app'] }],
  };
  let id = '';
  for (let made = 0; made < RULES; made++) id = (await server.call('POST', '/automations', rule)).automation.id;
  const count = (sql: string) => db.prepare<unknown[], number>(`SELECT count(*) FROM ${sql}`).pluck().get()!;
  const isDone = () =>
    count(`automation_triggers WHERE next_run_at < ${Date.now() + DAY_MS}`) +
      count("automation_deliveries WHERE status <> 'sent'") ===
    0;

  for (let round = 1; round <= KILLS; round++) {
    db.prepare('UPDATE automation_triggers SET next_run_at = ?').run(Date.now());
    // Any change has the server look at what is due.
    await server.call('POST', `/automations/${id}/triggers`, { kind: 'manual' });
    // The wait grows from 4 to 80 ms over the rounds, so the kill falls at different points of the
    // work.
    await delay(round * 4);
    await server.kill();
    // Each round adds a manual trigger, which the next UPDATE would make due as well. It is
    // removed while the server is down.
    db.prepare("DELETE FROM automation_triggers WHERE settings ->> 'kind' = 'manual'").run();
    await server.startAgain();
    await vi.waitUntil(isDone, { interval: 10 });
    // The counts add up over the rounds: after round 3 both must be 120.
    expect([count('automation_runs'), count('notices')]).toEqual([round * RULES, round * RULES]);
  }
});
