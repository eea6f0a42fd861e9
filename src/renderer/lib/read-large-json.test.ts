import { expect, test } from 'vitest';
import { readLargeJson } from './read-large-json';

test('a character that lies across two slices comes through whole', async () => {
  const answer = ['𝄞'.repeat(200_000)];
  const bytes = new TextEncoder().encode(JSON.stringify(answer));
  expect(await readLargeJson(new Response(bytes, { headers: { 'Content-Length': `${bytes.length}` } }))).toEqual(
    answer,
  );
});
