/*
 * Times the server's memory functions and requests against a store of 20,000 memories. The server
 * runs in this very process, so the store is filled and recall is called directly through its
 * context, while the screens' figures go over HTTP. Everything is reported as a median. Recall for
 * short messages is held against a bare full-text query for the same words, so its limit moves
 * with the speed of the machine; the other figures have fixed limits.
 */
import { once } from 'node:events';
import { request } from 'node:http';
import type * as Transactions from '../src/server/core/transaction';
import type * as Memories from '../src/server/memory/memory';
import type * as Recall from '../src/server/memory/recall';
import type { RunRow } from '../src/server/runs/run';
import type * as TestServers from '../src/server/testing/server';
import { openServerModules } from './load/server-modules';
import { wordAt, words } from './support/made-up-words';
import { figure, medianMs } from './support/timing';

const MEMORIES = 20_000;
const REPO = 'https://github.com/team/project';

/** What choosing a run's memory and the screens' requests take in a large store. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const { load, close } = await openServerModules();
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer();
  try {
    const { ctx } = server;
    const { transaction } = await load<typeof Transactions>('core/transaction');
    const { insertMemory } = await load<typeof Memories>('memory/memory');
    const { recallFor } = await load<typeof Recall>('memory/recall');
    const owner = await server.person('Owner');
    const orgId = owner.personalId;
    const roomId: string = (await owner.call('POST', '/rooms', { name: 'Work' })).body.id;
    // The index modulo 4 picks the tag, so each of the four scopes holds 5,000 memories.
    const tags = ['shared', 'repo:github-com-team-project', `room:${roomId}`, `user:${owner.id}`] as const;
    // All inserts share one transaction, which saves 20,000 commits.
    transaction(ctx, () => {
      for (let index = 0; index < MEMORIES; index++) {
        const text = { title: words(6).join(' '), content: words(40).join(' ') };
        const kind = index % 3 ? 'note' : 'decision';
        insertMemory(ctx.db, {
          ...text,
          orgId,
          tag: tags[index % 4]!,
          status: 'active',
          kind,
          source: 'human',
          author: owner,
        });
      }
    });

    // Every call gets a run id of its own, so the repeated calls behind a median don't pass for
    // the same run.
    let runs = 0;
    async function recall(asked: string[]) {
      const run = {
        id: `run_${runs++}`,
        origin: 'room',
        org_id: orgId,
        room_id: roomId,
        agent_id: 'agent',
        person_id: owner.id,
      };
      const block = await recallFor(ctx, run as RunRow, { query: asked.join(' '), repoUrl: REPO });
      // An answer without any memory would be quick and look like a good figure, so it ends the
      // run instead.
      if (!block?.text.includes('mem_')) throw new Error('Nothing was recalled.');
    }
    // The yardstick: the 32 best matches from the index alone, without what recallFor does
    // besides.
    const match = ctx.db.prepare('SELECT rowid FROM memory_index WHERE memory_index MATCH ? ORDER BY rank LIMIT 32');
    const figures = [];
    for (const [name, asked] of [
      ['a message of 12 words', words(12)],
      ['a message of 12 very common words', Array.from({ length: 12 }, (_, index) => wordAt(20 + index))],
    ] as const) {
      // Each word is quoted, so the query language takes it as plain text, and OR lets a memory
      // match on any one of them.
      const bare = await medianMs(() => match.all(asked.map((word) => `"${word}"`).join(' OR ')));
      // Three times the bare query plus 10 ms: a bare 4 ms allows 22 ms. The fixed part keeps the
      // limit from shrinking to almost nothing when the query is very fast.
      const limit = Math.round(3 * bare + 10);
      figures.push(figure(`memory out of ${MEMORIES} for ${name}`, await medianMs(() => recall([...asked])), limit));
    }
    figures.push(figure('memory for a prompt of 4,000 words', await medianMs(() => recall(words(4000))), 100));

    // The server shares its thread with this client, which shall not gather megabytes there.
    const get = (path: string) => async () => {
      const headers = { Authorization: `Bearer ${owner.token}` };
      // Waits for the headers and then for the end of the body. resume lets the body flow without
      // keeping it; without it the response would stall and never end.
      const [response] = await once(request(`${server.url}/api/brain/${orgId}${path}`, { headers }).end(), 'response');
      await once(response.resume(), 'end');
    };
    // Any memory will do for the duplicates check, so the first one listed is taken.
    const { id } = (await owner.call('GET', `/brain/${orgId}/memories?limit=1`)).body.memories[0];
    for (const [name, path] of Object.entries({
      'the list of 5,000 memories': '/memories?shared=1',
      'the latest 300': '/memories?status=active&limit=300',
      'a filter by text': '/memories?q=w1ax+w2',
      'the overview': '/overview',
      'the graph': '/graph',
      'the check for duplicates': `/memories/${id}/similar`,
    })) {
      figures.push(figure(name, await medianMs(get(path)), 50));
    }
    return figures;
  } finally {
    // Runs after a failure too. The server goes first and the modules it was started from after
    // it.
    await server.close();
    await close();
  }
}
