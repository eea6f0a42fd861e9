import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { httpRequest, type RequestParts } from '../platform/http-request';
import { untrustedSentence } from './worker/certificates';

const unpack = promisify(gunzip);

/**
 * One request to the workspace server, given up when nothing has come for so long. Whatever keeps an answer from coming
 * is told in a sentence that can be shown as it is; an answer that says no is an answer.
 */
export async function serverRequest(url: string, silenceMs: number, { headers, ...parts }: RequestParts = {}) {
  const silence = new AbortController();
  const { signal } = silence;
  const timer = setTimeout(() => silence.abort(), silenceMs);
  try {
    const accepting = { ...headers, 'Accept-Encoding': 'gzip' };
    const answer = await httpRequest(new URL(url), { ...parts, headers: accepting }, signal);
    const { statusCode: status = 0, headers: told } = answer;
    const pieces: Buffer[] = [];
    for await (const piece of answer) {
      pieces.push(piece);
      timer.refresh();
    }
    const sent = Buffer.concat(pieces);
    // An answer without a body may still say how that would have been packed.
    const isPacked = sent.length > 0 && told['content-encoding'] === 'gzip';
    const body = isPacked ? await unpack(sent) : sent;
    return {
      status,
      ok: status >= 200 && status < 300,
      etag: told.etag,
      json: async () => JSON.parse(body.toString()),
    };
  } catch (cause) {
    const sentence = signal.aborted ? "The server didn't answer in time." : "The server can't be reached.";
    throw new Error(untrustedSentence(cause) ?? sentence, { cause });
  } finally {
    clearTimeout(timer);
  }
}
