import { expect, test } from 'vitest';
import { readLongList } from './read-long-list';

function inChunks(text: string, size: number): Response {
  const bytes = new TextEncoder().encode(text);
  const start = (stream: ReadableStreamDefaultController) => {
    for (let at = 0; at < bytes.length; at += size) stream.enqueue(bytes.slice(at, at + size));
    stream.close();
  };
  return new Response(new ReadableStream({ start }));
}

const TEXTS = ['支払い…', '},{"id":"false"}', 'ends like a record },{', '\\'];
const list = (count: number) => ({
  items: Array.from({ length: count }, (_, n) => ({ id: `i${n}`, refs: ['a'], text: TEXTS[n % TEXTS.length] })),
});

test.each([
  ['no record', list(0), 5],
  ['cut at every byte', list(9), 1],
  ['a long one that arrives whole', list(5000), Infinity],
  ['another shape', { total: 2, ...list(2) }, 7],
])('%s', async (_name, body, size) => {
  expect(await readLongList(inChunks(JSON.stringify(body), size), 'items')).toEqual(body);
});

test('a body that breaks off is no shorter list', async () => {
  await expect(readLongList(inChunks(JSON.stringify(list(9)).slice(0, -20), 64), 'items')).rejects.toThrow();
});
