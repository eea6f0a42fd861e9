/*
 * Drives voice typing from end to end: socket clients speak to a real test server, which passes
 * the sound on to a stub transcription service or to a shell script in the place of the local
 * program. `dictate` opens a connection and collects what comes back as short strings, so that a
 * test can compare the whole course of a dictation with a list. The server is shared by all tests,
 * while the stub, the speech settings and the main person are new for each. Tests wait for
 * requests or events before their next step, since sound, answers and closed connections arrive at
 * times of their own.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { io, type Socket } from 'socket.io-client';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { canRecogniseLocally, goForward } from '../../../test/recorded-speech';
import { hum, type StubTranscription, startStubTranscription, voice } from '../../../test/stub-transcription';
import { configFromEnv } from '../core/config';
import { startTestServer, type TestPerson, type TestServer } from '../testing/server';
import { listenWithService } from './transcription';

const KEY = 'sk-0123456789abcdefghijklmnopqrstuvwxyz';
/**
 * The second of hum at the end is pause enough to complete the phrase, so it goes out without a
 * stop.
 */
const PHRASE = Buffer.concat([hum(500), voice(700), hum(1000)]);

let server: TestServer;
let service: StubTranscription;
let people = 0;
let person: TestPerson;
const sockets: Socket[] = [];
const newPerson = () => server.person(`Speaker ${++people}`);
/**
 * Replaces the speech settings of the running server, so a test can change them between two
 * dictations without a restart.
 */
const configure = (env: NodeJS.ProcessEnv) => {
  server.ctx.config.speech = configFromEnv(env).speech;
};
const until = (check: () => unknown) => vi.waitUntil(check, { interval: 10 });

beforeAll(async () => {
  server = await startTestServer();
});
beforeEach(async () => {
  service = await startStubTranscription();
  // Stored keys are used with this address, so requests meant for OpenAI reach the stub too.
  server.ctx.config.openaiApi = configFromEnv({ NUVRA_OPENAI_API: service.url }).openaiApi;
  configure({ NUVRA_SPEECH_URL: service.url });
  person = await newPerson();
});
afterEach(async () => {
  for (const socket of sockets.splice(0)) socket.disconnect();
  // The server learns of a disconnect a little later than the client. Without the wait, a
  // dictation could reach into the next test and take up one of the places there.
  await until(() => server.ctx.io.of('/dictation').sockets.size === 0);
  service.stop();
});
afterAll(() => server.close());

/** Connects as the page does: `early` is sent before the start. */
function dictate({ as = person, orgId = undefined as unknown, early = Buffer.alloc(0) as Buffer } = {}) {
  const socket = io(`${server.url}/dictation`, {
    auth: { token: as.token, orgId },
    transports: ['websocket'],
    forceNew: true,
    reconnection: false,
  });
  sockets.push(socket);
  const events: string[] = [];
  // The prefix is cut off and the text or message appended: `dictation-final` with the text "So
  // far" becomes "final: So far", and an event without a payload is its bare name.
  socket.onAny((name: string, payload) =>
    events.push(name.slice('dictation-'.length) + (payload ? `: ${payload.text ?? payload.message}` : '')),
  );
  // Resolves with the array itself, at whichever of the two closing events comes first. A refusal
  // at the start therefore ends the wait as well.
  const over = new Promise<string[]>((resolve) => {
    for (const name of ['dictation-ended', 'dictation-error']) socket.on(name, () => resolve(events));
  });
  const say = (sound: Buffer, size = 2730) => {
    for (let at = 0; at < sound.length; at += size) {
      socket.emit('dictation-audio', { audio: sound.subarray(at, at + size).toString('base64') });
    }
  };
  // The socket isn't connected yet. The client keeps what is emitted until then and sends it in
  // this order, so the early sound arrives ahead of the start.
  say(early);
  socket.emit('dictation-start');
  const stop = () => {
    socket.emit('dictation-stop');
    return over;
  };
  return { socket, events, over, say, stop };
}

describe('with a transcription service', () => {
  test('phrases go out while the person speaks on, and their texts come in the order spoken', async () => {
    const { say, stop, events } = dictate({ early: PHRASE });
    await until(() => service.requests.length === 1);
    // No pause follows these words, so it takes the stop to send them as the second phrase.
    say(voice(700));
    const over = stop();
    await until(() => service.requests.length === 2 && events.length > 0);
    const [first, second] = service.requests;
    // The later phrase is answered first and has to be held back until the earlier one has its
    // text.
    second!.answer({ text: 'Second.' });
    // Far longer than a page waits unless it is told to.
    setTimeout(() => first!.answer({ text: ' First\nphrase. ' }), 3000);
    // The line break and the outer spaces of the first answer are gone.
    expect(await over).toEqual(['finishing', 'final: First phrase.', 'final: Second.', 'ended']);
    expect(first).toMatchObject({
      path: '/v1/audio/transcriptions',
      authorization: undefined,
      fields: { model: 'gpt-4o-mini-transcribe', response_format: 'json', fileName: 'speech.wav' },
    });
    const { wav } = first!;
    // In a WAV header of 44 bytes, the sample rate stands at byte 24 and the length of the sound
    // at byte 40.
    expect([wav.toString('latin1', 8, 12), wav.readUInt32LE(24), wav.readUInt32LE(40)]).toEqual([
      'WAVE',
      16_000,
      wav.length - 44,
    ]);
    // The voice is there byte for byte, so cutting the phrase took nothing from its start or end.
    expect(wav.includes(voice(700))).toBe(true);
  });

  test('silence is never sent, also not in blocks of odd length or among rubbish', async () => {
    const { socket, say, stop } = dictate();
    for (const payload of [null, { audio: 7 }, { audio: '%%%' }]) socket.emit('dictation-audio', payload);
    say(hum(1000));
    // One byte puts all that follows half a sample out of step. Blocks have to be joined before
    // samples are read, or the hum would be made of halves of neighbouring samples.
    say(Buffer.from([1]));
    say(hum(3000));
    expect(await stop()).toEqual(['finishing', 'ended']);
    expect(service.requests).toEqual([]);
  });

  // The first row's answer repeats the key, and the exact sentence expected shows that the
  // service's own message isn't passed on. The last three have status 200 but no usable text: no
  // JSON, a number, and a text that is too long.
  test.each([
    [401, { error: { message: `Incorrect key ${KEY}` } }, 'The transcription service refused the key.'],
    [429, {}, 'The transcription service is busy, or the key’s quota is used up.'],
    [503, {}, 'The transcription service failed with status 503.'],
    [200, '<html>', 'The transcription service’s answer could not be read.'],
    [200, { text: 7 }, 'The transcription service’s answer could not be read.'],
    [200, { text: 'a'.repeat(100_000) }, 'The transcription service’s answer could not be read.'],
  ])('case %#: status %i twice ends with a sentence, after the words so far', async (status, body, sentence) => {
    // The first phrase comes through at its second try.
    service.onRequest = ({ answer }) =>
      service.requests.length === 2 ? answer({ text: 'So far' }) : answer(body, status);
    const { say, events, over } = dictate({ early: PHRASE });
    await until(() => events.length > 0);
    say(PHRASE);
    expect(await over).toEqual(['final: So far', `error: ${sentence}`]);
    // Two tries for each phrase: the first request fails, the second brings "So far", and the
    // third and fourth fail and end the dictation.
    expect(service.requests).toHaveLength(4);
  });

  test('a service that stays silent is given up', async () => {
    // The promise's resolve function is passed as `fail`, so the sentence becomes its value. The
    // stub answers nothing unless told to, and 20 ms replace the usual patience.
    const sentence = await new Promise((fail) => {
      const silent = { url: service.url, key: null, model: 'any', timeoutMs: 20 };
      listenWithService(silent, { partial() {}, final() {}, fail }).hear(PHRASE);
    });
    expect(sentence).toBe('The transcription service didn’t answer.');
  });

  test('after ten minutes it finishes by itself, and words that come too late are an error', async () => {
    // The spy still sets real timers but records them, so `fire` can call the latest callback with
    // a given delay at once instead of waiting ten minutes.
    const timers = vi.spyOn(globalThis, 'setTimeout');
    const fire = (ms: number) => (timers.mock.calls.findLast(([, delay]) => delay === ms)![0] as () => void)();
    const { over } = dictate({ early: PHRASE });
    await until(() => service.requests.length === 1);
    // The order matters: the end of the ten minutes starts the finishing, and only that sets the
    // timer of 9500 ms for the last words.
    fire(600_000);
    fire(9500);
    timers.mockRestore();
    expect(await over).toEqual(['finishing', 'error: The last words could not be recognised in time.']);
    // Giving up on the words also ends the request that was still open.
    await until(() => service.requests[0]!.isClosed);
  });

  test('a lost connection ends its requests and frees its place; a third dictation is refused', async () => {
    const first = dictate({ early: PHRASE });
    await until(() => service.requests.length === 1);
    dictate({ early: PHRASE });
    await until(() => service.requests.length === 2);
    expect(await dictate().over).toEqual(['error: You are already dictating in two other windows.']);
    // Closes the connection beneath the socket, without the goodbye that `disconnect` would send,
    // as when a network fails.
    first.socket.io.engine.close();
    // The closed request shows that the server has noticed the loss. Before that, the next
    // dictation might still be counted as a third.
    await until(() => service.requests[0]!.isClosed);
    expect(await dictate().stop()).toEqual(['finishing', 'ended']);
  });

  test('more sound than time has passed ends it', async () => {
    // Two minutes of sound at 32,000 bytes a second, sent within moments.
    const flood = Buffer.alloc(120 * 32_000);
    const after = dictate();
    after.say(flood, 100_000);
    // One flood follows the start and the other precedes it, so sound that was kept from before
    // the start counts too.
    for (const { over } of [after, dictate({ early: flood })]) {
      expect(await over).toEqual(['error: Voice typing got more sound than time has passed.']);
    }
  });

  test('a stored key serves its owner and the members of its workspace, and goes only to OpenAI', async () => {
    // The stub answers with the authorization it was sent, so the final text tells which key was
    // used.
    service.onRequest = ({ authorization, answer }) => answer({ text: authorization ?? 'no key' });
    const keyUsed = async (as: TestPerson, orgId?: unknown) =>
      (await dictate({ as, orgId, early: PHRASE }).stop()).find((event) => /^(final|error)/.test(event));
    const orgId = (await person.call('POST', '/orgs', { name: 'Team' })).body.org.id;
    expect((await person.call('PUT', `/orgs/${orgId}/openai-key`, { apiKey: `${KEY}-team` })).status).toBe(200);
    const neither =
      'error: Voice typing needs an OpenAI key in Settings, or the packages pocketsphinx and pocketsphinx-en-us on the server’s computer.';

    // With no service and no search path configured, only stored keys are left.
    configure({});
    expect(await keyUsed(person, orgId)).toBe(`final: Bearer ${KEY}-team`);
    // A workspace id that isn't a string counts as none, and this person has no key of their own
    // yet.
    expect(await keyUsed(person, { id: orgId })).toBe(neither);
    await person.call('POST', '/auth/openai-byok-key', { apiKey: KEY });
    // Now both keys exist, and the person's own goes before the workspace's.
    expect(await keyUsed(person, orgId)).toBe(`final: Bearer ${KEY}`);
    const outsider = await newPerson();
    expect(await keyUsed(outsider, orgId)).toBe(neither);
    // The id of a person in place of a workspace's doesn't lead to that person's key.
    expect(await keyUsed(outsider, person.id)).toBe(neither);

    // The setting for local recognition rules out the stored keys, although both are still there.
    configure({ NUVRA_SPEECH_LOCAL: '1' });
    expect(await keyUsed(person, orgId)).toMatch(/^error: Voice typing needs the packages/);
    configure({ NUVRA_SPEECH_URL: service.url });
    // A configured service gets no stored key, only the one configured with it, if there is one.
    expect(await keyUsed(person, orgId)).toBe('final: no key');
    configure({ NUVRA_SPEECH_URL: service.url, NUVRA_SPEECH_KEY: 'its-own' });
    expect(await keyUsed(person, orgId)).toBe('final: Bearer its-own');
  });

  test('a key that is taken away during a dictation serves no further phrase', async () => {
    service.onRequest = ({ answer }) => answer({ text: 'So far' });
    configure({});
    const orgId = (await person.call('POST', '/orgs', { name: 'Team' })).body.org.id;
    await person.call('PUT', `/orgs/${orgId}/openai-key`, { apiKey: KEY });
    const { say, events, over } = dictate({ orgId, early: PHRASE });
    await until(() => events.length > 0);
    await person.call('DELETE', `/orgs/${orgId}/openai-key`);
    // The dictation goes on, but the key is looked up again for this phrase, which therefore never
    // reaches the service.
    say(PHRASE);
    expect(await over).toEqual(['final: So far', 'error: The key for voice typing is no longer available.']);
    expect(service.requests).toHaveLength(1);
  });
});

describe('with the local recogniser', () => {
  let prefix: string;
  beforeEach(() => {
    prefix = mkdtempSync(join(tmpdir(), 'nuvra-speech-'));
  });
  afterEach(() => rmSync(prefix, { recursive: true }));

  // Lays out the folders as `findLocalRecogniser` expects them. It only checks that the model
  // exists, so an empty file will do. The configured path serves the search alone: the process
  // inherits the real one, so scripts can call `cat` and `sleep`.
  function install(script: string): void {
    const model = join(prefix, 'share/pocketsphinx/model/en-us');
    for (const folder of [model, join(prefix, 'bin')]) mkdirSync(folder, { recursive: true });
    writeFileSync(join(model, 'en-us.lm.bin'), '');
    writeFileSync(join(prefix, 'bin/pocketsphinx_continuous'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    configure({ PATH: join(prefix, 'bin') });
  }

  test.skipIf(!canRecogniseLocally)('a recorded voice is understood', async () => {
    configure({ PATH: process.env.PATH });
    const { events, stop } = dictate({ early: Buffer.concat([goForward(), hum(2000)]) });
    await until(() => events.length > 0);
    // There was no stop yet, so the pause after the words was enough to bring them.
    expect(events).toEqual(['final: go forward ten meters']);
    void stop();
  });

  test('the end of its input brings the last words; a crash is a sentence, and the words so far stay', async () => {
    // `cat` returns when its input ends, so the words are printed only after the stop and must
    // still arrive before "ended".
    install('cat > /dev/null; echo last words');
    expect(await dictate({ early: PHRASE }).stop()).toEqual(['finishing', 'final: last words', 'ended']);
    install('echo so far; kill -KILL $$');
    const { say, over } = dictate();
    // The `cat` in front of the program notices its death only when it writes into the broken
    // pipe, and the shell waits for both. Without further sound the crash would not be reported.
    // 20 ms of sound every 20 ms stays within the time that passes.
    const speaking = setInterval(() => say(hum(20)), 20);
    expect(await over).toEqual(['final: so far', 'error: The server’s speech recogniser stopped unexpectedly.']);
    clearInterval(speaking);
  });

  test('eight run at a time, and none outlives its dictation', async () => {
    // This one wouldn't end by itself.
    install('echo $$; exec sleep 600');
    const running = [];
    // Each needs a person of its own, since two dictations are the most that one may have.
    for (let count = 0; count < 8; count++) running.push(dictate({ as: await newPerson() }));
    for (const { events } of running) await until(() => events.length > 0);
    // This person has no dictation running, so it is the limit for all that refuses.
    expect(await dictate().over).toEqual([expect.stringContaining('Too many people')]);

    // Half of them end by a message and half by a lost connection; both ways must kill the
    // process.
    for (const [index, { socket }] of running.entries()) {
      if (index % 2) socket.emit('dictation-abort');
      else socket.io.engine.close();
    }
    // A process without a parent may stay listed as a zombie.
    const isRunning = (pid: string) => /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', pid]).stdout.toString());
    // For a process that is gone `ps` prints nothing, which the pattern doesn't match either.
    for (const { events } of running) await until(() => !isRunning(events[0]!.slice('final: '.length)));
    const { events } = dictate();
    await until(() => events.length > 0);
    // The places are free again, and `isRunning` does recognise a live process, so the waits above
    // weren't met by a check that always fails.
    expect(isRunning(events[0]!.slice('final: '.length))).toBe(true);
  });
});
