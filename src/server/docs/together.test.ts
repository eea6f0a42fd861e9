import { afterAll, expect, test } from 'vitest';
import type { Doc } from '../../common/docs';
import { memoryTeam } from '../testing/memory';
import { startTestServer, type TestPerson } from '../testing/server';

const server = await startTestServer();
afterAll(() => server.close());

const TOPICS = ['Goal', 'Steps', 'Risks', 'Costs'];
const SAVES = 60;

/** The places in a section where people write. */
const PLACES = [
  (section: string, sentence: string) => section.replace(/\n\n.*/, `$& ${sentence}`),
  (section: string, sentence: string) => section.replace(/^- .*\n/m, `$&- ${sentence}\n`),
  (section: string, sentence: string) => section.replace(/\n(?=\n$)/, `\n- ${sentence}\n`),
  (section: string, sentence: string) => `${section}${sentence}\n\n`,
];

test.each([1, 2])(
  'three people and an agent write in one doc, and each sentence stands once under its heading (%i)',
  async (start) => {
    let seed = start * 7919;
    const any = (count: number) => {
      seed = (seed * 48271) % 2147483647;
      return seed % count;
    };
    const { owner, member, room: makeRoom } = await memoryTeam(server);
    const room = await makeRoom();
    const agent = await room.ask('Write with us');
    const content = TOPICS.map((topic) => `## ${topic}\n\nOn ${topic}.\n\n- First of ${topic}\n\n`).join('');
    const { id } = (await owner.call('POST', `/rooms/${room.id}/docs`, { title: 'Plan', content })).body.doc;

    const person = (who: TestPerson) => ({
      read: async (): Promise<Doc> => (await who.call('GET', `/docs/${id}`)).body.doc,
      save: async ({ title, version }: Doc, text: string) =>
        (await who.call('PATCH', `/docs/${id}`, { title, content: text, expectedVersion: version })).status === 200,
    });
    const tool = {
      async read(): Promise<Doc> {
        const answer = await agent.call('plove_read_doc', { id });
        const [, version, text] = /Version: (\d+)\n\n([\s\S]*?)(?:\n<\/material>|$)/.exec(answer)!;
        return { title: 'Plan', version: Number(version), content: text } as Doc;
      },
      save: async ({ version }: Doc, text: string) =>
        (await agent.call('plove_update_doc', { id, expectedVersion: version, content: text })).startsWith('Saved'),
    };
    const writers = [person(owner), person(member), person(await room.guest()), tool].map((who) => ({
      ...who,
      open: null as Doc | null,
      text: '',
      written: [] as string[],
    }));

    const expected = new Map<string, string>();
    let count = 0;
    for (let saves = 0; saves < SAVES; ) {
      const writer = writers[any(writers.length)]!;
      if (!writer.open) {
        writer.open = await writer.read();
        writer.text = writer.open.content;
        writer.written = [];
      } else if (writer.written.length === 0 || any(2)) {
        const topic = TOPICS[any(TOPICS.length)]!;
        count += 1;
        const sentence = `Sentence ${count} is on ${topic}.`;
        const write = PLACES[any(PLACES.length)]!;
        writer.text = writer.text.replace(new RegExp(`## ${topic}\n[^#]*`), (section) => write(section, sentence));
        writer.written.push(sentence);
        expected.set(sentence, topic);
      } else {
        expect(await writer.save(writer.open, writer.text), writer.text).toBe(true);
        writer.open = null;
        saves += 1;
      }
    }
    for (const { written, open } of writers) if (open) for (const sentence of written) expected.delete(sentence);
    const now = (await writers[0]!.read()).content;
    const found = now
      .split('## ')
      .flatMap((section) =>
        (section.match(/Sentence \d+ is on \w+\./g) ?? []).map((sentence) => [sentence, section.split('\n')[0]]),
      );
    expect(found.sort()).toEqual([...expected].sort());
    await agent.finish();
  },
);
