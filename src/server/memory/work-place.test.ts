import { afterAll, expect, test, vi } from 'vitest';
import type { AskStreamEvent } from '../../common/ask';
import { runById } from '../runs/run';
import { askEvents } from '../testing/ask-events';
import { editOf, memoryTeam } from '../testing/memory';
import { NEW_AGENT, playAgents } from '../testing/room';
import { startTestServer } from '../testing/server';

const server = await startTestServer();
afterAll(() => server.close());

test('of work that nobody pushed only agents in that very folder are told', async () => {
  const { git, learned, list, brain, owner, orgId, room } = await memoryTeam(server);
  const [bolt, beside, elsewhere] = [await room(), await room(), await room('team', '/work/clone')];
  const told = async (at: typeof bolt) =>
    /\[discovery[^\]]*\] Retry failed payouts five times/.exec(
      await at.promptFor('How are failed payouts retried?'),
    )?.[0];
  async function answer() {
    const events: AskStreamEvent[] = [];
    const question = 'Does main retry failed payouts five times?';
    for await (const event of askEvents(server.url, owner, orgId, { question })) events.push(event);
    const last = events.at(-1)!;
    return last.type === 'done' ? last.message.content : '';
  }
  const pin = async (pinned: boolean) =>
    brain(owner, 'PATCH', `/memories/${(await list('q=payouts'))[0]!.id}`, { pinned });

  git.unpushed = [];
  git.changes = [{ path: 'src/payouts.ts', status: 'M', staged: false }];
  await (await bolt.ask('Retry failed payouts five times')).finish('They are retried five times.');
  await learned();
  expect([await told(beside), await told(elsewhere)]).toEqual([expect.not.stringContaining('only in'), undefined]);
  expect(await answer()).toContain('only in Bolt’s folder');
  const run = await elsewhere.ask('Look into the payouts');
  expect(await run.call('plove_search_memory', { query: 'failed payouts' })).toMatch(/holds nothing on that/);
  await run.finish('Fine.', []);
  await pin(true);
  expect(await told(elsewhere)).toContain('only in Bolt’s folder');
  await pin(false);

  // Committed, and then pushed from somebody's own terminal.
  git.changes = [];
  git.unpushed = ['src/payouts.ts'];
  expect(await told(elsewhere)).toBeUndefined();
  git.unpushed = [];
  expect(await answer()).not.toContain('only in');
  expect(await told(elsewhere)).toMatch(/five times$/);
  // Others have it from then on, whatever becomes of the file there.
  git.unpushed = ['src/payouts.ts'];
  expect(await told(elsewhere)).toMatch(/five times$/);
});

test('the computer of somebody who was removed from the team isn’t asked after its folder any more', async () => {
  const { git, learned, owner, member, orgId, room } = await memoryTeam(server);
  const [bolt, elsewhere] = [await room(), await room('team', '/work/clone')];
  git.unpushed = ['src/payouts.ts'];
  let asked = 0;
  const answers = { 'worker:workspace-git': () => ({ snapshot: ++asked && git }) };
  const theirs = await playAgents(member, 'theirs', { answers });
  await owner.call('PATCH', `/orgs/${orgId}/members/${member.id}`, { role: 'admin' });
  const window = await bolt.window(member);
  const agent = { ...NEW_AGENT, label: 'Sage', machineId: theirs.id };
  const { body } = await member.call('POST', `/rooms/${bolt.id}/agents`, agent);
  const next = theirs.nextPrompt();
  window.socket.emit('plove-message', body.id, 'Retry failed payouts five times', null);
  const run = await next;
  theirs.say(run, editOf('src/payouts.ts'), { kind: 'done', result: 'They are retried five times.' });
  await vi.waitUntil(() => runById(server.ctx.db, run.runId!)?.ended_at);
  await learned();
  const looksFor = async (question: string) => {
    const before = asked;
    await elsewhere.promptFor(question);
    return asked - before;
  };
  expect(await looksFor('How are failed payouts retried?')).toBeGreaterThan(0);
  expect((await owner.call('DELETE', `/orgs/${orgId}/members/${member.id}`)).status).toBeLessThan(300);
  expect(await looksFor('How often are failed payouts retried?')).toBe(0);
});
