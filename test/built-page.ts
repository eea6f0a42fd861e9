/** Small pages of our own, built from their folder and opened in a real browser under the application's policy. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { BrowserContextOptions, Page } from 'playwright-core';
import { build } from 'vite';
import { servePages } from '../src/platform/chromium/page-server';
import app from '../vite.config';
import { launchBrowser } from './browser';

const root = resolve(import.meta.dirname, '..');

/** Nobody answers there. */
const NO_SERVER = 'http://127.0.0.1:9';

/** Stands in for the host, which answers nothing. */
const bridge = (serverUrl: string) => `if (window === top) {
  const silent = (known) => new Proxy(known, {
    get: (_, name) => name in known ? known[name] : String(name).startsWith('on') ? () => () => {} : async () => null,
  });
  const group = silent({});
  window.ploveDesktop = silent({
    platform: 'linux',
    launch: { serverUrl: '${serverUrl}', webUrl: '${serverUrl}', version: '0' },
    auth: group, settings: group, find: group, updates: group, offline: group, worker: group,
  });
}`;

/** The part of the application's policy that stands in its page. */
function withPolicy(html: string): string {
  const [policy] = /<meta\s+http-equiv="Content-Security-Policy"[^>]*>/.exec(
    readFileSync(join(root, 'src/renderer/index.html'), 'utf8'),
  )!;
  return html.replace('<head>', `<head>${policy}`);
}

export interface BuiltPage {
  /** The page in a new window; it finds `start` on its window object, as do others of its context. */
  open(options?: BrowserContextOptions & { start?: object }): Promise<Page>;
  close(): Promise<void>;
}

interface Options {
  /** The workspace server that the page talks to, once the page is built. */
  server?: Promise<{ url: string }>;
  /** More arguments for the browser. */
  args?: string[];
}

export async function buildPage(folder: string, { server, args = [] }: Options = {}): Promise<BuiltPage> {
  const pages = mkdtempSync(join(tmpdir(), 'nuvra-page-'));
  await build({
    configFile: false,
    logLevel: 'warn',
    root: join(root, folder),
    publicDir: join(root, 'src/renderer/public'),
    plugins: [app.plugins, { name: 'policy', transformIndexHtml: withPolicy }],
    build: {
      outDir: pages,
      emptyOutDir: true,
      target: 'chrome120',
      reportCompressedSize: false,
      chunkSizeWarningLimit: 2000,
    },
  });
  const serverUrl = server ? (await server).url : NO_SERVER;
  // A server answers pages of this name only.
  const host = 'nuvra.localhost';
  const files = await servePages({ pages, host, serverOrigin: serverUrl });
  const browser = await launchBrowser([`--host-resolver-rules=MAP ${host}:80 127.0.0.1:${files.port}`, ...args]);
  return {
    async open({ start, ...options } = {}) {
      const context = await browser.newContext({ viewport: { width: 900, height: 700 }, ...options });
      await context.addInitScript(`${bridge(serverUrl)}\nwindow.start = ${JSON.stringify(start)};`);
      const page = await context.newPage();
      await page.goto(`http://${host}/`);
      return page;
    },
    async close() {
      await browser.close();
      files.close();
      rmSync(pages, { recursive: true, force: true });
    },
  };
}
