import { afterAll, expect, test } from 'vitest';
import type { AskStreamEvent } from '../../common/ask';
import { askEvents } from '../testing/ask-events';
import { memoryTeam } from '../testing/memory';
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
