/*
 * Tests the relay over real connections, with a local HTTP server as the workspace that cuts
 * lines, refuses or is away. A test sends its request to the address that the relay hands out, as
 * a tool would, then compares what came back with what the workspace was asked. The relay's pauses
 * between attempts run in real time, so the tests wait for things to happen.
 */
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { freePort } from '../../../test/free-port';
import { httpServer } from '../../../test/http-server';
import { startToolRelay } from './tool-relay';

/** What the workspace does with one attempt after the other. */
type Attempt = (response: ServerResponse) => unknown;
/**
 * The relay looks at this method: only such a body gets signs of life while it waits, and is
 * called off when its tool gives up.
 */
const CALL = JSON.stringify({ method: 'tools/call' });
const events = (response: ServerResponse) => response.writeHead(200, { 'content-type': 'text/event-stream' });

/** Answers where a tool of that run is to call. */
async function relayTo(workspace: Server, headers: Record<string, string> = {}): Promise<string> {
  // Port 0 lets the system choose, so the address is known only once the server listens, and the
  // relay has to start after that.
  await new Promise<void>((listening) => workspace.listen(0, '127.0.0.1', listening));
  const url = `http://127.0.0.1:${(workspace.address() as AddressInfo).port}/tools`;
  const relay = await startToolRelay({ room: { url, headers, resumes: true } });
  onTestFinished(() => {
    relay.close();
    workspace.close();
  });
  return relay.servers.room!.url;
}

/**
 * Each request takes the next attempt from the list. In the last case the relay passes on `data:
 * one` but holds back the unfinished `data: tw`, so the second attempt's `data: two` completes the
 * answer with nothing doubled.
 */
const ATTEMPTS: Record<string, Attempt[]> = {
  'is cut off before it answers': [(response) => response.destroy()],
  'is behind a proxy that says it is away': [(response) => response.writeHead(502).end('Bad gateway')],
  'is cut off in the middle of an event': [
    (response) => events(response).write('data: one\n\ndata: tw', () => response.destroy()),
    (response) => events(response).end('data: two\n\n'),
  ],
};

it.each(Object.entries(ATTEMPTS))('a call gets its answer though the workspace %s', async (_, attempts) => {
  const asked: IncomingMessage['headers'][] = [];
  const left = [...attempts];
  const workspace = httpServer((request, response) => {
    asked.push(request.headers);
    request.resume();
    // Once the list is used up, the workspace gives the whole answer.
    const attempt = left.shift() ?? ((late: ServerResponse) => events(late).end('data: one\n\ndata: two\n\n'));
    attempt(response);
  });
  // Nothing listens on this port yet, so the relay's first attempt can't connect.
  const port = await freePort();
  const url = `http://127.0.0.1:${port}/tools`;
  const relay = await startToolRelay({ room: { url, headers: {}, resumes: true }, other: { url, headers: {} } });
  onTestFinished(() => {
    relay.close();
    workspace.close();
  });
  // Without `resumes` a server keeps its own address and is not led through the relay.
  expect(relay.servers.other).toEqual({ url, headers: {} });

  const answer = fetch(relay.servers.room!.url, { method: 'POST', body: '{}', headers: { authorization: 'Bearer x' } });
  // It isn't there yet.
  await new Promise((later) => setTimeout(later, 100));
  // The first attempt has failed by now and the next follows about 250 ms after it, which finds
  // the workspace there.
  await new Promise<void>((listening) => workspace.listen(port, '127.0.0.1', listening));
  expect((workspace.address() as AddressInfo).port).toBe(port);
  expect(await (await answer).text()).toBe('data: one\n\ndata: two\n\n');
  // The same id on every attempt is what lets the workspace know a call again.
  expect(new Set(asked.map((headers) => headers['x-nuvra-call'])).size).toBe(1);
  // Attempts that never connected don't count as possible arrivals, so the first request that gets
  // here is unmarked. After one cut line the list is undefined, '1'.
  expect(asked.map((headers) => headers['x-nuvra-repeated'])).toEqual([undefined, ...asked.slice(1).map(() => '1')]);
  expect(asked[0]!.authorization).toBe('Bearer x');
});

it('a call shows its tool that it is under way while the workspace is away', async () => {
  // Only the interval of the signs of life is faked; the pauses between attempts use `setTimeout`
  // and go on as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const url = `http://127.0.0.1:${await freePort()}/tools`;
  const relay = await startToolRelay({ room: { url, headers: {}, resumes: true } });
  onTestFinished(() => {
    vi.useRealTimers();
    relay.close();
  });
  const answer = fetch(relay.servers.room!.url, { method: 'POST', body: CALL });
  // The interval starts once the relay has read the body. Moving the clock earlier would skip
  // nothing and the answer would not begin.
  await vi.waitUntil(() => vi.getTimerCount() > 0);
  // One beat is due at 25 seconds and the next at 50, so exactly one is sent here.
  vi.advanceTimersByTime(30_000);
  const { headers, body } = await answer;
  expect(headers.get('content-type')).toBe('text/event-stream');
  const words = body!.getReader();
  // A line that starts with a colon is a comment in an event stream, so the tool's parser passes
  // over it.
  expect(Buffer.from((await words.read()).value!).toString()).toBe(':\n\n');
  await words.cancel();
});

it('a call that its tool gives up is called off, also when the workspace is away just then', async () => {
  const told: { requestId: string }[] = [];
  const names: unknown[] = [];
  let isHeard = () => {};
  const heard = new Promise<void>((done) => (isHeard = done));
  const workspace = httpServer(async (request, response) => {
    const name = request.headers['x-nuvra-call'];
    // The call itself carries this header; the notice that calls it off doesn't, and is told apart
    // by that.
    if (name) {
      names.push(name);
      // The answer begins but never ends, which keeps the call open until the tool gives up.
      return events(response).flushHeaders();
    }
    const [body] = await request.toArray();
    told.push(JSON.parse(body).params);
    // A cut line and a 502 both count as not told, so the relay repeats the notice until the third
    // one gets its 202.
    if (told.length === 1) return response.destroy();
    if (told.length === 2) return response.writeHead(502).end();
    response.writeHead(202).end();
    isHeard();
  });
  const url = await relayTo(workspace);
  const patience = new AbortController();
  // Giving up rejects this fetch, which would otherwise be reported as an unhandled rejection.
  fetch(url, { method: 'POST', body: CALL, signal: patience.signal }).catch(() => {});
  await vi.waitUntil(() => names.length > 0);
  patience.abort();
  await heard;
  // The notice names the call by the relay's own id from the header, not by the id in the tool's
  // message.
  expect(told).toEqual(Array(3).fill({ requestId: names[0] }));
});

it('only the tool of the run is let through, and a refusal after the first events is told as one', async () => {
  const asked: unknown[] = [];
  const workspace = httpServer((request, response) => {
    asked.push(request.url);
    request.resume();
    // After this event the tool already has status 200, so the 401 of the next attempt can only
    // reach it as another event.
    if (asked.length === 1) events(response).write('data: one\n\n', () => response.destroy());
    else response.writeHead(401, { 'content-type': 'application/json' }).end('{"error":"This run is over."}');
  });
  const url = await relayTo(workspace, { Authorization: 'Bearer x' });
  const ask = (authorization: string) => fetch(url, { method: 'POST', body: '{"id":7}', headers: { authorization } });
  expect((await ask('Bearer y')).status).toBe(404);
  // A wrong secret is turned away by the relay itself, before the workspace hears of it.
  expect(asked).toEqual([]);
  // The pattern also takes away the `event: message` line before the refusal, leaving both parts
  // to start with `data: `.
  const [first, refusal] = (await (await ask('Bearer x')).text()).split(/\n\n(?:event: message\n)?/);
  expect(first).toBe('data: one');
  expect(JSON.parse(refusal!.slice('data: '.length))).toMatchObject({ id: 7, error: { message: 'This run is over.' } });
  expect(asked).toHaveLength(2);
});

it('a refusal that is cut off in its middle is asked for again and told as it is', async () => {
  const refusal = '{"error":"This run is over."}';
  let asked = 0;
  const workspace = httpServer((request, response) => {
    request.resume();
    // The full length is announced but only 9 characters are sent at first, so the relay can tell
    // that the answer is incomplete. As it isn't an event stream, nothing of it has been passed
    // on, and the second answer keeps its own status.
    response.writeHead(401, { 'content-type': 'application/json', 'content-length': refusal.length });
    if (asked++ === 0) response.write(refusal.slice(0, 9), () => response.destroy());
    else response.end(refusal);
  });
  const url = await relayTo(workspace);
  const answer = await fetch(url, { method: 'POST', body: CALL });
  expect([answer.status, await answer.text(), asked]).toEqual([401, refusal, 2]);
});
