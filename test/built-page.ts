/** Small pages of our own, built from their folder and opened in a real browser under the application's policy. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import { servePages } from '../src/platform/chromium/page-server';

const root = resolve(import.meta.dirname, '..');

/** Stands in for the host, which answers nothing. */
const BRIDGE = `if (window === top) {
  const silent = (known) => new Proxy(known, {
    get: (_, name) => name in known ? known[name] : String(name).startsWith('on') ? () => () => {} : async () => null,
  });
  const group = silent({});
  window.ploveDesktop = silent({
    platform: 'linux',
    launch: { serverUrl: 'http://127.0.0.1:9', webUrl: 'http://127.0.0.1:9', version: '0' },
    auth: group, settings: group, find: group, updates: group, offline: group, worker: group,
  });
}`;

export interface BuiltPage {
  /** The page in a new window. */
  open(options?: BrowserContextOptions): Promise<Page>;
  close(): Promise<void>;
}

export async function buildPage(folder: string): Promise<BuiltPage> {
  const pages = mkdtempSync(join(tmpdir(), 'nuvra-page-'));
  await build({
    configFile: false,
    logLevel: 'warn',
    root: join(root, folder),
    publicDir: join(root, 'src/renderer/public'),
    plugins: [react(), tailwindcss()],
    build: {
      outDir: pages,
      emptyOutDir: true,
      target: 'chrome120',
      reportCompressedSize: false,
      chunkSizeWarningLimit: 2000,
    },
  });
  const host = 'page.localhost';
  const server = await servePages({ pages, host, serverOrigin: 'http://127.0.0.1:9' });
  const browser = await chromium.launch({
    executablePath: process.env.NUVRA_BROWSER ?? '/usr/bin/chromium',
    args: ['--no-sandbox', `--host-resolver-rules=MAP ${host}:80 127.0.0.1:${server.port}`],
  });
  return {
    async open(options) {
      const page = await browser.newPage({ viewport: { width: 900, height: 700 }, ...options });
      await page.addInitScript(BRIDGE);
      await page.goto(`http://${host}/`);
      return page;
    },
    async close() {
      await browser.close();
      server.close();
      rmSync(pages, { recursive: true, force: true });
    },
  };
}
