import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { agentToolsBin } from '../../../test/agent-tools';
import type { MemoryItem } from '../../common/memory';
import { enter, NEW_AGENT } from '../testing/room';
import { startToolWorld, type ToolWorld } from '../testing/tool-world';

const bin = await agentToolsBin();
const SLOW = { timeout: 170_000, interval: 100 };

describe.skipIf(!bin)('with the real Claude Code', () => {
  let world: ToolWorld;

  const brain = async (method: string, path: string, body?: object, who = world.owner) =>
    (await who.call(method, `/brain/${world.orgId}${path}`, body)).body;
  const write = async (content: string, more = {}): Promise<MemoryItem> =>
    (await brain('POST', '/memories', { scope: 'shared', kind: 'note', title: 'Fact', content, ...more })).memory;
  const previews = async (query: string) =>
    ((await brain('GET', `/memories?${query}`)).memories as MemoryItem[]).map(({ preview }) => preview).join('\n');

  beforeAll(async () => {
    world = await startToolWorld(bin!);
    await write('Invoices are numbered by year.');
    await write('No: payouts of the site', { scope: 'repo', repoUrl: 'https://github.com/team/site' });
    await brain('POST', `/memories/${(await write('No: archived payouts')).id}/archive`);
    await brain(
      'POST',
      '/memories',
      { scope: 'user', kind: 'note', title: 'Fact', content: 'No: a teammate’s payouts' },
      world.member,
    );
  });
  afterAll(() => world.close());

  test('an agent in a local clone knows its repository’s memory, searches, saves, and is learned from', async () => {
    const { owner, orgId, home, model, computer } = world;
    const repoPath = join(home.path, 'clone');
    execFileSync('git', ['init', '-q', repoPath]);
    execFileSync('git', ['-C', repoPath, 'remote', 'add', 'origin', 'git@github.com:Team/Payments.git']);
    const repoUrl = 'https://github.com/team/payments';
    await write('Payouts use `retryWithBackoff`, three times at most.', { scope: 'repo', repoUrl });
    const roomId = (await owner.call('POST', '/rooms', { name: 'Payouts', orgId, approvalMode: 'off' })).body.id;
    const agent = (
      await owner.call('POST', `/rooms/${roomId}/agents`, { ...NEW_AGENT, machineId: computer.id, repoPath })
    ).body;
    model.play([
      { mcp: 'plove_room', tool: 'plove_search_memory', args: { query: 'invoice numbers' } },
      { write: 'retry.txt', content: 'three\n' },
      {
        mcp: 'plove_room',
        tool: 'plove_save_memory',
        args: { title: 'Bank', content: 'The bank sleeps at night.', kind: 'discovery' },
      },
      'The limit is three again.',
    ]);
    const window = await enter(owner, roomId);
    window.socket.emit('plove-message', agent.id, 'Fix the failing payout retries', null);

    await vi.waitFor(
      async () =>
        expect(await previews(`repo=${repoUrl}&repoScope=1`)).toMatch(
          /The limit is three again\. Changed `retry\.txt`/,
        ),
      SLOW,
    );
    const { prompt, results } = model.requests.at(-1)!;
    expect(prompt).toContain('retryWithBackoff');
    expect(prompt).not.toMatch(/No:|Invoices/);
    expect(results[0]!.text).toContain('numbered by year');
    expect(await previews(`room=${roomId}`)).toBe('The bank sleeps at night.');
    expect((await brain('GET', `/receipts?runRef=${roomId}`)).receipts).toMatchObject([
      { titles: ['Fact', 'Fact'], stale: false },
    ]);
  });

  test('an issue’s run gets memory, and its merge leaves the repository one note', async () => {
    const { model, computer } = world;
    const repository = world.repository();
    const repoUrl = `https://github.com/${repository}`;
    const { id } = await write('Failed payouts wait a minute.', { scope: 'repo', repoUrl });
    model.play([{ write: 'wait.txt', content: 'a minute\n' }, 'They wait now.']);
    const issue = await world.file(repository, { machineId: computer.id });
    await vi.waitFor(async () => expect(await previews(`issue=${issue.id}`)).toContain('They wait now.'), SLOW);
    expect(model.requests[0]!.prompt).toContain('wait a minute');
    expect(model.requests[0]!.prompt).not.toMatch(/No:|retryWithBackoff/);
    expect((await brain('GET', `/memories/${id}/receipts`)).receipts).toMatchObject([
      { runKind: 'issue', runRef: issue.id, stale: false },
    ]);

    const ofRepo = `repo=${repoUrl}&repoScope=1`;
    // While its pull request is open, nobody else's code has the change.
    expect(await previews(ofRepo)).toBe('Failed payouts wait a minute.');
    await world.act(issue, 'pull/merge', { method: 'squash' });
    const learned =
      /merged pull request #1\. They wait now\. Changed `wait.txt`\. Pull request: \S+\nFailed payouts wait/;
    await vi.waitFor(async () => expect(await previews(ofRepo)).toMatch(learned));
    expect(await previews(`issue=${issue.id}&status=active`)).toBe('');
  });
});
