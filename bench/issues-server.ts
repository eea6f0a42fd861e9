import { setTimeout as delay } from 'node:timers/promises';
import type * as Transactions from '../src/server/core/transaction';
import type * as Creating from '../src/server/issues/create';
import type * as Issues from '../src/server/issues/issue';
import type * as Queue from '../src/server/jobs/queue';
import type * as TestServers from '../src/server/testing/server';
import { startStubGithub } from '../test/stub-github';
import { openServerModules } from './load/server-modules';
import { figure, medianMs } from './support/timing';

const ISSUES = 5000;
const FILES = 300;
const ROUND_TRIP_MS = 200;
const MAX_ROUND_TRIPS = 5;
const MAX_TASK_MS = 50;

/** What the server takes for many issues, and for a large pull request at a slow GitHub. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const { load, close } = await openServerModules();
  const github = await startStubGithub();
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer({
    config: { githubApi: github.url },
  });
  try {
    const { ctx } = server;
    const { transaction } = await load<typeof Transactions>('core/transaction');
    const { fileIssue } = await load<typeof Creating>('issues/create');
    const { updateIssue } = await load<typeof Issues>('issues/issue');
    const { jobQueue } = await load<typeof Queue>('jobs/queue');
    const owner = await server.person('Owner');
    await owner.call('POST', '/workspace/github', { token: github.issueToken('team') });
    const repoUrl = github.createRepository('team/project', { 'a.txt': 'a\n' });

    const content = {
      org_id: owner.personalId,
      text_by: owner.id,
      priority: 'medium' as const,
      repo_url: repoUrl,
      starting_ref: 'main',
    };
    const file = (index: number) =>
      fileIssue(
        ctx,
        { ...owner, tokenId: '' },
        { ...content, title: `Retry failed payouts ${index}`, description: 'Some words more. '.repeat(100) },
        {},
      );
    const { id } = transaction(ctx, () => Array.from({ length: ISSUES }, (_, index) => file(index)))[0]!;

    let etag = '';
    async function poll(known: string) {
      const response = await fetch(`${server.url}/api/issues`, {
        headers: { Authorization: `Bearer ${owner.token}`, 'If-None-Match': known },
      });
      etag = response.headers.get('etag')!;
      await response.arrayBuffer();
    }
    const first = await medianMs(() => poll(''), 1);
    const whole = await medianMs(() => {
      updateIssue(ctx.db, id, { attempt: 0 });
      return poll('');
    });
    const unchanged = await medianMs(() => poll(etag));

    // All are due, and the workspace's two slots are taken by runs.
    ctx.db.exec(`UPDATE jobs SET not_before = 0;
      UPDATE jobs SET step = 'running', deadline_at = ${Number.MAX_SAFE_INTEGER} WHERE rowid IN (2, 3)`);
    const firstLook = await medianMs(jobQueue(ctx).look, 1);
    const untold = ctx.db.prepare("SELECT 1 FROM jobs WHERE step = 'waiting' AND heard_reasons = ''");
    while (untold.get()) await delay(100);
    const look = await medianMs(jobQueue(ctx).look);

    const files = Array.from({ length: FILES }, (_, index) => [
      `src/${index}.ts`,
      `export const a = ${index};\n`.repeat(40),
    ]);
    github.commitFiles('team/project', 'work', Object.fromEntries(files));
    const pull = {
      repository: 'team/project',
      number: 1,
      author: 'team',
      head: 'work',
      base: 'main',
      title: 'Work',
      body: '',
    };
    github.pulls.push({ ...pull, state: 'open' });
    github.compare(github.pulls[0]!);
    updateIssue(ctx.db, id, { pr_url: `${repoUrl}/pull/1` });
    github.latency.ms = ROUND_TRIP_MS;
    const bundle = await medianMs(async () => {
      const { body } = await owner.call('GET', `/issues/${id}/pull`);
      if (body.files?.length !== FILES) throw new Error(body.error);
    }, 1);

    return [
      figure(`the list of ${ISSUES} issues from the server`, whole, MAX_TASK_MS),
      { name: 'the same for the first time since the server’s start', value: `${first.toFixed(1)} ms` },
      figure('a poll of it that finds nothing new', unchanged, 10),
      figure(`a look at the queue when ${ISSUES} issues fall due at once`, firstLook, MAX_TASK_MS),
      figure('a look at the queue while they wait', look, MAX_TASK_MS),
      figure(
        `a pull request of ${FILES} files, at ${ROUND_TRIP_MS} ms a round trip`,
        bundle,
        MAX_ROUND_TRIPS * ROUND_TRIP_MS,
      ),
    ];
  } finally {
    await server.close();
    github.stop();
    await close();
  }
}
