import { readFile } from 'node:fs/promises';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize, resolve, sep } from 'node:path';
import { DIAGRAM_FRAME, DIAGRAM_POLICY } from '../../common/diagram-frame';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.txt': 'text/plain; charset=utf-8',
};

/** A page of our origin with nothing in it. */
export const EMPTY_PAGE = '/empty';

/** The builder puts a hash of the content into the names of these files: what was loaded once stays right. */
const HASHED = /[/\\]assets[/\\].+-[\w-]{8,}\.\w+$/;

const ASSET = /[/\\]assets[/\\]/;

/** What a page may load and from where: scripts come from the application alone. */
function contentPolicy(serverOrigin: string, webOrigin = ''): string {
  const server = `${serverOrigin} ${serverOrigin.replace(/^http/, 'ws')}`;
  const local = ['localhost', '127.0.0.1'].map((host) => `http://${host}:* ws://${host}:*`).join(' ');
  return [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline'",
    // Pictures bear the server's public address, also on the computer that runs it.
    `img-src 'self' data: blob: https: ${server} ${webOrigin}`.trim(),
    "font-src 'self' data:",
    `connect-src 'self' https: wss: ${local} ${server}`,
    `media-src 'self' blob: https: ${server}`,
    "worker-src 'self' blob:",
    "frame-src 'self' blob: https:",
    "form-action 'none'",
  ].join('; ');
}

/** The file that answers an address: one inside the folder whose name has an extension, else the index page. */
function pageFile(folder: string, path: string): string {
  const target = normalize(join(folder, path));
  const inside = target === folder || target.startsWith(folder + sep);
  return inside && /\.[a-z0-9]+$/i.test(target) ? target : join(folder, 'index.html');
}

export type PageServer = Awaited<ReturnType<typeof servePages>>;

/** Serves the page files to the browser, and to nobody who comes under another host's name. */
export async function servePages(options: {
  pages: string;
  host: string;
  serverOrigin: string | Promise<string>;
  webOrigin?: Promise<string>;
  /** A window's first request names the window; it is answered once this is done. */
  whenPrepared?(windowId: string): Promise<void> | undefined;
}) {
  const folder = resolve(options.pages);
  const index = join(folder, 'index.html');

  async function answer(path: string, response: ServerResponse): Promise<void> {
    let file = pageFile(folder, path);
    let body = await readFile(file).catch(() => null);
    if (!body && file !== index) {
      file = index;
      body = await readFile(file).catch(() => null);
    }
    if (!body) {
      response.writeHead(404).end('The pages have not been built.');
      return;
    }
    const isDiagramFrame = file === join(folder, DIAGRAM_FRAME);
    const policy = isDiagramFrame ? DIAGRAM_POLICY : contentPolicy(await options.serverOrigin, await options.webOrigin);
    response.writeHead(200, {
      'Content-Type': TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
      'Content-Length': body.length,
      'Cache-Control': HASHED.test(file) ? 'public, max-age=31536000, immutable' : 'no-cache',
      'Content-Security-Policy': policy,
      'X-Content-Type-Options': 'nosniff',
      // The frame that draws diagrams has no origin. Nobody else gets here, as the host's name shows.
      ...(ASSET.test(file) && { 'Access-Control-Allow-Origin': '*' }),
    });
    response.end(body);
  }

  const server = createServer((request, response) => {
    if (request.headers.host !== options.host) {
      response.writeHead(421).end();
      return;
    }
    if (request.method !== 'GET' && request.method !== 'HEAD') {
      response.writeHead(405, { Allow: 'GET, HEAD' }).end();
      return;
    }
    let path: string;
    let windowId: string | null;
    try {
      const url = new URL(request.url ?? '/', 'http://page');
      path = decodeURIComponent(url.pathname);
      windowId = url.searchParams.get('window');
    } catch {
      response.writeHead(400).end();
      return;
    }
    if (path === EMPTY_PAGE) {
      response.writeHead(200, { 'Content-Type': TYPES['.html'] }).end('<!doctype html>');
      return;
    }
    const prepared = windowId === null ? undefined : options.whenPrepared?.(windowId);
    void Promise.resolve(prepared).then(() => answer(path, response));
  });
  await new Promise<void>((done, fail) => {
    server.once('error', fail);
    server.listen(0, '127.0.0.1', done);
  });
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
