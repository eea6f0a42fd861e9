import fastify from 'fastify';
import { expect, onTestFinished, test } from 'vitest';
import { LIST_CHANGES } from '../../common/list-changes';
import { TaggedList } from './tagged-list';

const ENTRIES = 60;

test('what was sent is remembered for the next poll, until its texts take too much', async () => {
  const server = fastify();
  onTestFinished(() => server.close());
  const text = Buffer.alloc(500_000, '1');
  server.get<{ Params: { tag: string }; Querystring: { changed?: string } }>('/:tag', ({ params, query }, reply) => {
    const json = query.changed ? Buffer.from('1') : text;
    const entries = Array.from({ length: ENTRIES }, (_, n) => ({
      id: `${n}`,
      version: `${n}` === query.changed ? 'new' : 'old',
      json,
    }));
    return new TaggedList(params.tag, () => entries).send(reply);
  });
  const ask = async (url: string, known: string) =>
    (await server.inject({ url, headers: { 'if-none-match': `"${known}", "${LIST_CHANGES}"` } })).statusCode;

  expect(await ask('/first', 'first')).toBe(304);
  expect(await ask('/next?changed=3', 'first')).toBe(226);
  for (const tag of ['a', 'b', 'c', 'd', 'e']) expect(await ask(`/${tag}`, tag)).toBe(304);
  expect(await ask('/later?changed=4', 'first')).toBe(200);
  expect(await ask('/last?changed=5', 'e')).toBe(226);
});

test('of a short list only the changes go out too', async () => {
  const server = fastify();
  onTestFinished(() => server.close());
  server.get<{ Params: { version: string } }>('/:version', ({ params: { version } }, reply) => {
    const entries = ['a', 'b', 'c', 'd'].map((id) => ({
      id,
      version: id === 'b' ? version : '',
      json: Buffer.from('1'),
    }));
    return new TaggedList(version, () => entries).send(reply);
  });
  const ask = (version: string, known: string) =>
    server.inject({ url: `/${version}`, headers: { 'if-none-match': `"${known}", "${LIST_CHANGES}"` } });
  expect((await ask('old', '')).json()).toHaveLength(4);
  expect((await ask('new', 'old')).json()).toEqual({ gone: [], moved: [], changed: [[1, 1]] });
});
