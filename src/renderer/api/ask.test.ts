// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../testing/desktop';

installDesktop();
vi.mock('./token', () => ({ authHeaders: async () => ({ Authorization: 'Bearer t' }) }));
const { streamAsk } = await import('./ask');
const { PLAN_LIMIT_EVENT } = await import('./request');

afterEach(() => void vi.unstubAllGlobals());

const bytesOf = (text: string) => new TextEncoder().encode(text);

async function eventsOf(response: Response): Promise<unknown[]> {
  vi.stubGlobal('fetch', async () => response);
  const events: unknown[] = [];
  await streamAsk('o', { question: 'Why?' }, (event) => events.push(event), new AbortController().signal);
  return events;
}

const streamOf = (chunks: Uint8Array[]) =>
  new Response(
    new ReadableStream({
      start(controller) {
        for (const chunk of chunks) controller.enqueue(chunk);
        controller.close();
      },
    }),
  );

test('a stream that is cut at any byte, within a character too, gives the same events', async () => {
  const events = [
    { type: 'delta', text: 'Größe: 12 € für 料金 🙂\n\ndata: no frame' },
    { type: 'error', error: 'é' },
  ];
  const bytes = bytesOf(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(''));
  for (let at = 0; at <= bytes.length; at++) {
    expect(await eventsOf(streamOf([bytes.slice(0, at), bytes.slice(at)])), `cut at ${at}`).toEqual(events);
  }
  expect(await eventsOf(streamOf([...bytes].map((byte) => Uint8Array.of(byte))))).toEqual(events);
});

test.each([
  ['with any space after the colon', 'data:{"a":1}\n\ndata:   {"a":2}\n\n', [{ a: 1 }, { a: 2 }]],
  ['of two data lines among others', 'event: x\ndata: {"a":\n: note\ndata: 1}\n\n', [{ a: 1 }]],
  ['that hold nothing readable', ': ping\n\ndata: {oops\n\ndata: null\n\ndata: 0\n\ndata: {"a":1}\n\n', [{ a: 1 }]],
  ['that are never closed', 'data: {"a":1}\n\ndata: {"a":2}\n', [{ a: 1 }]],
])('frames %s', async (_, text, events) => {
  expect(await eventsOf(streamOf([bytesOf(text)]))).toEqual(events);
});

test.each([
  [429, '{"error":"Enough for today."}', 'Enough for today.'],
  [502, '<html>', 'Ask failed'],
  [204, null, 'Ask failed'],
])('an answer of %i rejects, without the notice of a plan’s limit', async (status, body, sentence) => {
  const onLimit = vi.fn();
  window.addEventListener(PLAN_LIMIT_EVENT, onLimit);
  await expect(eventsOf(new Response(body, { status }))).rejects.toThrow(sentence);
  expect(onLimit).not.toHaveBeenCalled();
});
