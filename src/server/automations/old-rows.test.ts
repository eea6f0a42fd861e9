import { afterEach, expect, test } from 'vitest';
import { type AutomationWorld, startAutomationWorld } from '../testing/automations';
import { deleteWorkspace } from '../workspaces/leave';
import { clearOldRows } from '../workspaces/old-rows';

let world: AutomationWorld;
afterEach(() => world?.close());

const YEAR_MS = 365 * 24 * 60 * 60_000;

test('after some months a run keeps what it said and did, and its bulk gives its space back to the disk', async () => {
  world = await startAutomationWorld();
  const { ctx } = world.server;
  const automation = await world.create({ prompt: `Go through the new issues. ${'Look at each. '.repeat(3000)}` });
  const early = await world.run(automation);
  (await world.agentOf(early)).end('All tidy.');
  await world.until(early, 'completed');
  // The server's clock was wrong then.
  ctx.db.prepare('UPDATE automation_runs SET created_at = created_at + ?').run(10 * YEAR_MS);
  const runId = await world.run(automation);
  (await world.agentOf(runId)).end('All tidy.');
  const before = await world.until(runId, 'completed');
  expect(before.transcript.map(({ kind }) => kind)).toEqual(['user', 'assistant']);

  const pages = () => Number(ctx.db.pragma('page_count', { simple: true }));
  const full = pages();
  await clearOldRows(ctx);
  expect(await world.detail(runId)).toEqual(before);
  await clearOldRows(ctx, Date.now() + YEAR_MS);
  const after = await world.detail(runId);
  expect(after).toMatchObject({ status: 'completed', outputText: 'All tidy.' });
  expect(after.transcript).toEqual(before.transcript.slice(1));
  expect(pages()).toBeLessThan(full);
  expect((await world.read(automation)).automation.prompt).toContain('Go through');

  // What it said still goes with its workspace.
  const messages = () => ctx.db.prepare('SELECT count(*) FROM messages').pluck().get();
  expect(messages()).toBeGreaterThan(0);
  deleteWorkspace(ctx, world.orgId);
  await expect.poll(messages).toBe(0);
});
