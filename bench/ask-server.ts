/*
 * Times the server side of an answer in a workspace with 100,000 messages and 20,000 memories. The
 * rows go straight into the database, then the server restarts and works through the older
 * messages while its event loop is watched. After that, questions are put to it and a held model
 * feeds the answer word by word, which gives the time to the sources and the time of a single
 * piece. The search limits follow from the same queries run bare on the database.
 */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import type * as Transactions from '../src/server/core/transaction';
import type * as Memories from '../src/server/memory/memory';
import type * as AskEvents from '../src/server/testing/ask-events';
import type * as HeldModels from '../src/server/testing/held-model';
import type * as Models from '../src/server/testing/model';
import type * as TestServers from '../src/server/testing/server';
import { openServerModules } from './load/server-modules';
import { wordAt, words } from './support/made-up-words';
import { figure, median, medianMs } from './support/timing';

const MESSAGES = 100_000;
const MEMORIES = 20_000;
const ROOMS = 20;
const ROUNDS = 15;

/** How soon the sources of an answer and a model's words arrive, in a large workspace. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const { load, close } = await openServerModules();
  const model = await (await load<typeof HeldModels>('testing/held-model')).startHeldModel();
  const config = (await load<typeof Models>('testing/model')).modelsAt(model.url, 'anthropic');
  const server = await (await load<typeof TestServers>('testing/server')).startTestServer({ config });
  try {
    const { transaction } = await load<typeof Transactions>('core/transaction');
    const { insertMemory } = await load<typeof Memories>('memory/memory');
    const { askEvents } = await load<typeof AskEvents>('testing/ask-events');
    const owner = await server.person('Owner');
    const orgId: string = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
    const roomIds: string[] = [];
    for (let index = 0; index < ROOMS; index++) {
      // What the settings keep out of private rooms is counted too.
      const visibility = index < 2 ? 'private' : 'team';
      roomIds.push((await owner.call('POST', '/rooms', { name: `Room ${index}`, orgId, visibility })).body.id);
    }
    // One transaction for all 120,000 rows spares a commit for each of them.
    transaction(server.ctx, () => {
      const { db } = server.ctx;
      for (let index = 0; index < MEMORIES; index++) {
        const text = { title: words(6).join(' '), content: words(40).join(' ') };
        // Odd memories are shared and even ones belong to a room, so only rooms with an even index
        // get any: memory 22 goes to room 2.
        const tag = index % 2 ? 'shared' : (`room:${roomIds[index % ROOMS]}` as const);
        insertMemory(db, { ...text, orgId, tag, status: 'active', kind: 'note', source: 'human', author: owner });
      }
      const insert = db.prepare(
        'INSERT INTO messages (id, room_id, agent_id, ts, streaming, body) VALUES (?, ?, ?, ?, 0, ?)',
      );
      for (let index = 0; index < MESSAGES; index++) {
        // The messages lie a second apart, from about 28 hours ago up to one second ago.
        const [id, roomId, agentId, ts] = [
          `msg_${index}`,
          roomIds[index % ROOMS],
          'agent',
          Date.now() - (MESSAGES - index) * 1000,
        ];
        const message = { id, roomId, agentId, ts, role: 'user', senderName: 'Owner', content: words(20).join(' ') };
        insert.run(id, roomId, agentId, ts, JSON.stringify(message));
      }
      // Marks the range up to the highest rowid as still to be indexed; the wait below ends when
      // this table is empty.
      db.exec('INSERT INTO older_messages SELECT 0, max(rowid) FROM messages');
    });

    await server.restart();
    const { db } = server.ctx;
    const [delay, began] = [monitorEventLoopDelay({ resolution: 1 }), performance.now()];
    delay.enable();
    while (db.prepare('SELECT 1 FROM older_messages').get()) await sleep(200);
    delay.disable();
    const figures: Awaited<ReturnType<typeof run>> = [
      { name: `indexing ${MESSAGES} older messages`, value: `${((performance.now() - began) / 1000).toFixed(0)} s` },
      figure('the server’s delay meanwhile, 99 times in 100', delay.percentile(99) / 1e6, 50),
    ];

    const pieceMs: number[] = [];
    async function msToSources(question: string): Promise<number> {
      // The model's next request is claimed before the question goes out.
      const [asked, start] = [model.next(), performance.now()];
      // The sources trigger the first word, and each delta the next. If every word comes back as
      // one delta, ten are said and the tenth delta ends the answer. saidAt is set just before a
      // word is handed over, so a delta is timed from there.
      let [ms, saidAt, left] = [0, 0, 10];
      for await (const event of askEvents(server.url, owner, orgId, { question })) {
        if (event.type === 'sources') ms = performance.now() - start;
        // A search without results would be quick and make the figure worthless.
        if (event.type === 'sources' && event.sources.length === 0) throw new Error('Nothing was found.');
        if (event.type === 'delta') pieceMs.push(performance.now() - saidAt);
        if (event.type !== 'sources' && event.type !== 'delta') continue;
        const answer = await asked;
        saidAt = performance.now();
        if (left-- > 0) answer.say('Word ');
        else answer.end();
      }
      return ms;
    }
    // Message 505 lies in room 5, which is not one of the private ones, so its words can be found.
    const said = db.prepare<[], string>("SELECT body ->> 'content' FROM messages WHERE id = 'msg_505'").pluck().get()!;
    const matches = ['memory_index', 'message_index'].map((table) =>
      db.prepare(`SELECT rowid FROM ${table} WHERE ${table} MATCH ? ORDER BY rank LIMIT 10`),
    );
    for (const [name, asked] of [
      ['3 words', said.split(' ', 3)],
      ['8 words', said.split(' ', 8)],
      ['8 very common words', Array.from({ length: 8 }, (_, index) => wordAt(20 + index))],
    ] as const) {
      // Quotes make each word a plain term, and OR accepts a row with any of them.
      const bare = await medianMs(() =>
        matches.map((match) => match.all(asked.map((word) => `"${word}"`).join(' OR '))),
      );
      const times: number[] = [];
      for (let round = 0; round < ROUNDS; round++) times.push(await msToSources(`${asked.join(' ')}?`));
      // The limit grows with the bare search: 20 ms there allow 60 ms here.
      figures.push(figure(`the sources for ${name}`, median(times), Math.round(1.5 * bare + 30)));
    }
    figures.push(figure('a piece of the model’s text', median(pieceMs), 20));
    figures.push(figure('the digest', await medianMs(() => owner.call('GET', `/ask-nuvra/${orgId}/digest`)), 50));
    return figures;
  } finally {
    await server.close();
    model.stop();
    await close();
  }
}
