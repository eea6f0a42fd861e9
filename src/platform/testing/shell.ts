import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { vi } from 'vitest';
import { connectToBrowser, debugPortOf } from '../../../test/browser';
import { removeFolder } from '../../../test/remove-folder';
import type { LaunchConfig } from '../../common/desktop';
import type { ShellOptions, WindowOptions } from '../shell';

/** The very first script of each page: it uses the bridge at once. */
const FIRST_SCRIPT = 'ploveDesktop.reportActivePath(ploveDesktop.launch.initialPath);';
const INDEX = `<!doctype html><html><head><title>Nuvra</title><script src="/first.js"></script></head>
<body><main></main></body></html>`;

export interface Bench {
  folder: string;
  options: ShellOptions;
  /** What was opened in the person's own programs. */
  opened(): string[];
  remove(): void;
}

/** Everything that a shell needs, in a folder of its own: pages, the built bridge and a stand-in for the system. */
export async function setUpShell(serverOrigin = 'http://127.0.0.1:9'): Promise<Bench> {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-shell-'));
  const pages = join(folder, 'pages');
  mkdirSync(pages);
  writeFileSync(join(pages, 'index.html'), INDEX);
  writeFileSync(join(pages, 'first.js'), FIRST_SCRIPT);
  writeFileSync(join(pages, 'frame.html'), '<script src="/frame.js"></script>');
  writeFileSync(join(pages, 'frame.js'), 'parent.postMessage([origin, typeof ploveDesktop], "*");');
  await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: {
      outDir: join(folder, 'bridge'),
      target: 'chrome120',
      lib: {
        entry: resolve(import.meta.dirname, '../../bridge/index.ts'),
        formats: ['iife'],
        name: 'bridge',
        fileName: () => 'bridge.js',
      },
    },
  });
  const openedFile = join(folder, 'opened');
  const opener = join(folder, 'open');
  writeFileSync(openedFile, '');
  writeFileSync(opener, `#!/bin/sh\necho "$1" >> '${openedFile}'\n`, { mode: 0o755 });
  process.env.NUVRA_OPEN_COMMAND = opener;
  process.env.NUVRA_BROWSER_ARGS = '--remote-debugging-port=0';
  return {
    folder,
    options: {
      name: 'Nuvra',
      appId: 'app.nuvra.desktop',
      scheme: 'nuvra',
      userData: join(folder, 'user'),
      pages,
      bridge: join(folder, 'bridge/bridge.js'),
      serverOrigin,
      relaunch: ['nuvra'],
    },
    opened: () => readFileSync(openedFile, 'utf8').split('\n').filter(Boolean),
    remove: () => removeFolder(folder),
  };
}

/** A window that is told from the others by its first path. */
export function windowAt(initialPath: string): WindowOptions {
  const launch: LaunchConfig = {
    serverUrl: '',
    webUrl: '',
    isDev: false,
    version: '1.0.0',
    isPrimary: true,
    initialPath,
    initialTabs: null,
  };
  return {
    bounds: { width: 1000, height: 700 },
    minSize: { width: 860, height: 560 },
    title: 'Nuvra',
    background: '#f3f3f4',
    launch,
  };
}

/** Looks into the pages of a running shell; `pageAt` waits for the window that was opened at a path. */
export async function lookInside({
  options,
}: Bench): Promise<{ browser: Browser; pageAt(path: string): Promise<Page> }> {
  const browser = await connectToBrowser(await vi.waitUntil(() => debugPortOf(options.userData)));
  return {
    browser,
    async pageAt(path) {
      for (;;) {
        for (const page of browser.contexts().flatMap((context) => context.pages())) {
          const at = await page.evaluate('ploveDesktop.launch.initialPath').catch(() => null);
          if (at === path) return page;
        }
        await new Promise((done) => setTimeout(done, 50));
      }
    },
  };
}
