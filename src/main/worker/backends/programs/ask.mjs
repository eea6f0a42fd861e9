// @ts-check
/**
 * Asks a run's gate about a call of its agent, and waits for the answer. While the workspace is away it asks again and
 * again, as long as the run lives; it refuses whatever isn't clearly allowed.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { MAX_CALL_BYTES, PATH_KEYS, READING_TOOL } from './terms.mjs';

/**
 * @typedef {{ allow: boolean, reason?: string }} Answer
 * @typedef {Record<string, unknown>} Input
 */

/**
 * With its links resolved, as far as it exists.
 * @type {(path: string) => string}
 */
function realPath(path) {
  try {
    return realpathSync.native(path);
  } catch {
    return dirname(path) === path ? path : join(realPath(dirname(path)), basename(path));
  }
}

/**
 * Where a file tool really reads or writes. A tool may drop ".." before it follows links or after, so both count.
 * @type {(tool: string, input: Input, cwd: string) => string[]}
 */
function realPaths(tool, input, cwd) {
  const absolute = (/** @type {string} */ path, from = cwd) =>
    /^~([\\/]|$)/.test(path) ? homedir() + path.slice(1) : isAbsolute(path) ? path : from + sep + path;
  const named = PATH_KEYS.flatMap((key) => (input[key] && typeof input[key] === 'string' ? [input[key]] : []));
  if (/patch/i.test(tool)) {
    const patch = Object.values(input).join('\n');
    for (const [, path = ''] of patch.matchAll(/^\*\*\* (?:Add|Update|Delete|Move to)(?: File)?: (.+)$/gm)) {
      named.push(path.trim());
    }
  }
  const paths = named.map((path) => absolute(path));
  if (READING_TOOL.test(tool) && paths.length === 0) paths.push(cwd);
  if (/^glob$/i.test(tool) && typeof input.pattern === 'string') paths.push(absolute(input.pattern, paths[0]));
  return [...new Set(paths.flatMap((path) => [realPath(path), realPath(resolve(path))]))];
}

/**
 * Where the words of a plain read really lead, if they are paths.
 * @type {(input: Input, cwd: string) => string[]}
 */
function readPaths(input, cwd) {
  const command = [input.command ?? input.cmd].flat().join(' ');
  if (!/^\s*(cat|head|ls)\s/.test(command)) return [];
  const words = command.match(/(?:'[^']*'|"[^"]*"|[^\s'"])+/g)?.slice(1) ?? [];
  const paths = words.map((word) => word.replace(/'([^']*)'|"([^"]*)"/g, '$1$2'));
  return paths
    .map((path) => (isAbsolute(path) ? path : cwd + sep + path))
    .filter(existsSync)
    .map(realPath);
}

/**
 * The length of the innermost of these folders that holds the path.
 * @type {(folders: string[], path: string) => number}
 */
function depthIn(folders, path) {
  const holds = (/** @type {string} */ folder) =>
    (path + sep).startsWith(folder.endsWith('*') ? folder.slice(0, -1) : resolve(folder) + sep);
  return Math.max(0, ...folders.filter(holds).map((folder) => folder.length));
}

/** @type {(reason: string) => Answer} */
const refusal = (reason) => ({ allow: false, reason });
const TOO_LONG = 'This call is too long to show for approval. Split it.';
/** While people decide, the workspace sends white space twice in this time. */
const MAX_SILENCE_MS = 60_000;

/**
 * Null when there was no answer. Not fetch: it gives up after five minutes, and people may take longer to decide.
 * @type {(url: string, token: string, body: string) => Promise<Answer | null>}
 */
function tryToAsk(url, token, body) {
  return new Promise((settle) => {
    const answer = (/** @type {Answer | null} */ given) => {
      clearTimeout(silence);
      settle(given);
    };
    const away = () => {
      answer(null);
      request.destroy();
    };
    const silence = setTimeout(away, MAX_SILENCE_MS);
    const headers = {
      authorization: `Bearer ${token}`,
      'content-type': 'application/json',
      'content-length': Buffer.byteLength(body),
    };
    const request = (url.startsWith('https:') ? https : http).request(url, { method: 'POST', headers }, (response) => {
      const { statusCode = 0 } = response;
      /** @type {Buffer[]} */
      const chunks = [];
      response.on('data', (chunk) => {
        chunks.push(chunk);
        silence.refresh();
      });
      response.on('error', away);
      response.on('close', away);
      response.on('end', () => {
        // A proxy says so when the workspace behind it is away.
        if (statusCode >= 502 && statusCode <= 504) return away();
        if (statusCode === 413) return answer(refusal(TOO_LONG));
        if (statusCode < 200 || statusCode > 299) {
          return answer(refusal(`The workspace could not decide on this call (${statusCode}).`));
        }
        const text = Buffer.concat(chunks).toString('utf8').trim();
        if (!text) return away();
        try {
          const { allow, reason } = JSON.parse(text);
          answer({ allow: allow === true, reason: reason || 'This call was not approved.' });
        } catch {
          answer(refusal('The workspace gave no clear answer about this call.'));
        }
      });
    });
    request.on('error', away);
    request.end(body);
  });
}

/** @type {(gateFile: string, tool: string, input?: Input, folder?: string, callId?: string) => Promise<Answer>} */
export async function ask(gateFile, tool, input = {}, folder, callId) {
  const { url, token, folders = { own: [], private: [] } } = JSON.parse(readFileSync(gateFile, 'utf8'));
  const cwd = realPath(resolve(folder || '.', typeof input.workdir === 'string' ? input.workdir : '.'));
  const paths = realPaths(tool, input, cwd);
  const isOwn = (/** @type {string} */ path) => depthIn(folders.own, path) > depthIn(folders.private, path);
  if (READING_TOOL.test(tool) && paths.every(isOwn)) return { allow: true };
  const machine = { cwd, home: homedir(), paths, reads: readPaths(input, cwd), folders };
  // By its id the workspace knows the call again, and what people have decided meanwhile.
  const body = JSON.stringify({ tool, input, callId, questionId: randomUUID(), machine });
  if (Buffer.byteLength(body) > MAX_CALL_BYTES) return refusal(TOO_LONG);
  for (let pause = 500; ; pause = Math.min(2 * pause, 4000)) {
    const answer = await tryToAsk(url, token, body);
    if (answer) return answer;
    await new Promise((done) => setTimeout(done, pause));
    // It goes with its run.
    if (!existsSync(gateFile)) return refusal('This run is over.');
  }
}
