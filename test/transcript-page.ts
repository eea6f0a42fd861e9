/** A transcript alone in a real browser, with what the agent tools were recorded doing. */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { type BrowserContextOptions, chromium, type Page } from 'playwright-core';
import { build } from 'vite';
import type { ChatMessage } from '../src/common/chat';
import type { AgentBackendKind } from '../src/common/worker';
import { getBackend } from '../src/main/worker/backends';
import { type RecordedRun, recordedLines, replay } from '../src/main/worker/fixtures/replay';
import { servePages } from '../src/platform/chromium/page-server';
import { type Transcript, transcribe } from '../src/server/runs/transcribe';

const root = resolve(import.meta.dirname, '..');

/** Changes what the transcript of a page is given, and has it drawn. */
export const show = (page: Page, change: object) => page.evaluate(`window.transcript.show(${JSON.stringify(change)})`);

/** The element that scrolls the transcript, in scripts for its page. */
export const VIEW = "document.querySelector('[data-analytics-mask]').parentElement";

export interface TranscriptPages {
  /** A new window with an empty transcript. */
  open(options?: BrowserContextOptions): Promise<Page>;
  close(): Promise<void>;
}

export async function startTranscriptPages(): Promise<TranscriptPages> {
  const pages = mkdtempSync(join(tmpdir(), 'nuvra-transcript-'));
  await build({
    configFile: false,
    logLevel: 'warn',
    root: join(root, 'src/renderer/chat/test-page'),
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
  const host = 'transcript.localhost';
  const server = await servePages({ pages, host, serverOrigin: 'http://127.0.0.1:9' });
  const browser = await chromium.launch({
    executablePath: process.env.NUVRA_BROWSER ?? '/usr/bin/chromium',
    args: ['--no-sandbox', `--host-resolver-rules=MAP ${host}:80 127.0.0.1:${server.port}`],
  });
  return {
    async open(options) {
      const page = await browser.newPage({ viewport: { width: 900, height: 700 }, ...options });
      await page.addInitScript(`
        const silent = (known) => new Proxy(known, {
          get: (_, name) => name in known ? known[name] : name.startsWith('on') ? () => () => {} : async () => null,
        });
        const group = silent({});
        window.ploveDesktop = silent({
          platform: 'linux',
          launch: { serverUrl: 'http://127.0.0.1:9', webUrl: 'http://127.0.0.1:9', version: '0' },
          auth: group, settings: group, find: group, updates: group, offline: group, worker: group,
        });`);
      await page.goto(`http://${host}/`);
      await page.waitForSelector('#root > *');
      return page;
    },
    async close() {
      await browser.close();
      server.close();
      rmSync(pages, { recursive: true, force: true });
    },
  };
}

const BACKENDS: Record<RecordedRun, AgentBackendKind> = {
  claude: 'claude-code',
  codex: 'codex',
  cursor: 'cursor',
  opencode: 'opencode',
};

/** What a recorded run wrote into its room, as the server stores it. */
export function recordedMessages(run: RecordedRun, start: number): ChatMessage[] {
  const backend = BACKENDS[run];
  const transcript: Transcript = { backend, told: 0, open: null, calls: new Map() };
  const messages = new Map<string, ChatMessage>();
  for (const event of replay(getBackend(backend), recordedLines(run))) {
    for (const { messageId, fields } of transcribe(transcript, event, randomUUID)) {
      const ts = start + 1000 * messages.size;
      const held = messages.get(messageId) ?? {
        id: messageId,
        roomId: 'r',
        agentId: run,
        ts,
        role: 'assistant',
        content: '',
      };
      messages.set(messageId, { ...held, ...fields });
    }
  }
  return [...messages.values()];
}
