/** Stands in for a transcription service on loopback, and makes sound for it. */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { httpServer } from './http-server';

interface TranscriptionRequest {
  path: string;
  authorization?: string;
  fields: { model: unknown; response_format: unknown; fileName: string };
  wav: Buffer;
  /** Whether the caller has hung up, or was answered. */
  isClosed: boolean;
  /** A text goes out as it is, anything else as JSON. */
  answer(body: unknown, status?: number): void;
}

export interface StubTranscription {
  url: string;
  requests: TranscriptionRequest[];
  /** Without it a request waits until the test answers it. */
  onRequest?: (request: TranscriptionRequest) => void;
  stop(): void;
}

const reply =
  (response: ServerResponse) =>
  (body: unknown, status = 200) =>
    void response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));

export async function startStubTranscription(): Promise<StubTranscription> {
  const server = httpServer(async (incoming, response) => {
    const headers = { 'Content-Type': incoming.headers['content-type'] ?? '' };
    const form = await buffer(incoming)
      .then((body) => new Response(body, { headers }).formData())
      .catch(() => null);
    if (!form) return void response.destroy();
    const file = form.get('file') as File;
    const request: TranscriptionRequest = {
      path: incoming.url ?? '',
      authorization: incoming.headers.authorization,
      fields: { model: form.get('model'), response_format: form.get('response_format'), fileName: file.name },
      wav: Buffer.from(await file.arrayBuffer()),
      get isClosed() {
        return response.writableEnded || incoming.socket.destroyed;
      },
      answer: reply(response),
    };
    stub.requests.push(request);
    stub.onRequest?.(request);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const stub: StubTranscription = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests: [],
    stop: () => server.close().closeAllConnections(),
  };
  return stub;
}

function sound(ms: number, sample: (second: number) => number): Buffer {
  return Buffer.from(Int16Array.from({ length: ms * 16 }, (_, index) => sample(index / 16_000)).buffer);
}

/** The steady hum of a room. */
export const hum = (ms: number, level = 30): Buffer => sound(ms, (second) => level * Math.sin(second * 200 * Math.PI));

/** As loud and as uneven as a voice: syllables of 300 ms with gaps of 100. */
export const voice = (ms: number): Buffer =>
  sound(ms, (second) => (second % 0.4 < 0.3 ? 8000 : 30) * Math.sin(second * 400 * Math.PI));
