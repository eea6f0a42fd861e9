import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import fastify from 'fastify';
import { expect, onTestFinished, test } from 'vitest';
import { compress } from './compress';

const LONG = 2_000_000;
const noise = () => Array.from({ length: 1000 }, () => Math.random()).join();

test('a packed stream that breaks off never looks whole, and ends when its reader has left', async () => {
  let hasEnded = () => {};
  async function* broken(length: number) {
    try {
      for (let sent = 0; sent < length; sent += 20_000) yield noise();
      throw new Error('The store is gone.');
    } finally {
      hasEnded();
    }
  }
  const server = fastify();
  onTestFinished(() => server.close());
  server.addHook('onSend', compress);
  server.get<{ Params: { length: string } }>('/:length', ({ params }, reply) =>
    reply.type('application/json').send(Readable.from(broken(Number(params.length)))),
  );
  const url = await server.listen({ host: '127.0.0.1', port: 0 });
  const headers = { 'accept-encoding': 'gzip', 'x-forwarded-for': '192.0.2.7' };
  const ask = async (length: number): Promise<IncomingMessage> => {
    const [answer] = await once(get(`${url}/${length}`, { headers, agent: false }), 'response');
    return answer;
  };

  // Before anything was sent it is a refusal like any other.
  const refusal = await ask(1);
  expect([refusal.statusCode, refusal.headers['content-encoding']]).toEqual([500, undefined]);
  expect(JSON.parse(`${await buffer(refusal)}`)).toHaveProperty('error');
  const cut = await ask(LONG);
  expect([cut.statusCode, cut.headers['content-encoding']]).toEqual([200, 'gzip']);
  await expect(buffer(cut)).rejects.toThrow('aborted');

  const ended = new Promise<void>((done) => {
    hasEnded = done;
  });
  (await ask(Number.POSITIVE_INFINITY)).destroy();
  await ended;
});
