import { type IncomingMessage, type OutgoingHttpHeaders, request } from 'node:http';
import { request as requestEncrypted } from 'node:https';
import { APP_NAME } from '../common/app-name';

/** Given up when nothing has come for so long. */
const SILENCE_MS = 5 * 60_000;

export interface RequestParts {
  method?: string;
  headers?: OutgoingHttpHeaders;
  body?: string;
}

/**
 * Ends when the answer begins; a redirection is an answer. The first use of `fetch` would take ten megabytes for as long
 * as the application runs.
 */
export function httpRequest(url: URL, parts: RequestParts, signal?: AbortSignal): Promise<IncomingMessage> {
  const { method, headers, body } = parts;
  const send = url.protocol === 'https:' ? requestEncrypted : request;
  const named = { 'User-Agent': APP_NAME, ...headers };
  // Each on a line of its own: one that was kept may be closing at this very moment.
  const options = { method, headers: named, signal, timeout: SILENCE_MS, agent: false };
  return new Promise((resolve, reject) => {
    const sent = send(url, options, resolve);
    sent.on('timeout', () => sent.destroy(new Error('Nothing came any more.')));
    sent.on('error', reject);
    sent.end(body);
  });
}
