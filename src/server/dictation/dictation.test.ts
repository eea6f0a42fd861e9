import type { Socket } from 'socket.io-client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { nextEvent, startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { recogniser } from './recogniser';

let server: TestServer;
let person: TestPerson;
beforeAll(async () => {
  server = await startTestServer();
  person = await server.person('Speaker');
});
afterAll(() => server.close());

const block = (text: string) => ({ audio: Buffer.from(text).toString('base64') });

test('without a recogniser people are told so', async () => {
  const socket = await person.socket({}, '/dictation');
  const failure = nextEvent<{ message: string }>(socket, 'dictation-error');
  socket.emit('dictation-start');
  expect((await failure).message).toBe('This server can’t turn speech into text yet.');
});

test('what was said before the start counts, and the last words come before the end', async () => {
  let heard = '';
  let isClosed = false;
  recogniser(server.ctx).listen = (speech) => ({
    hear(samples) {
      heard += samples.toString();
      speech.partial(heard);
    },
    finish: async () => speech.final(heard),
    close() {
      isClosed = true;
    },
  });
  const socket: Socket = await person.socket({}, '/dictation');
  const events: unknown[] = [];
  socket.onAny((name, payload) => events.push(payload ? [name, payload.text] : name));
  socket.emit('dictation-audio', block('one '));
  socket.emit('dictation-start');
  socket.emit('dictation-audio', block('two'));
  const ended = nextEvent(socket, 'dictation-ended');
  socket.emit('dictation-stop');
  await ended;
  expect(events).toEqual([
    ['dictation-partial', 'one '],
    ['dictation-partial', 'one two'],
    ['dictation-final', 'one two'],
    'dictation-ended',
  ]);
  expect(isClosed).toBe(true);
});
