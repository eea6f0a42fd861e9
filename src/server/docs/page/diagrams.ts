import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { FastifyReply } from 'fastify';
import { DIAGRAM_FRAME, DIAGRAM_POLICY, DOC_DIAGRAMS } from '../../../common/diagram-frame';
import type { App } from '../../core/app';
import { notFound } from '../../core/failure';

/** Where the build leaves the app's pages, seen from the built server, a shared chunk or this source file. */
const PAGES = ['../pages', '../../pages', '../../../../dist/newest/pages'];

/** What draws diagrams: the frame, its program with the styles that it measures words by, and the renderer's parts. */
const FILE =
  /^(?:diagram-[\w-]+\.js|(?:index|main)-[\w-]+\.css|mermaid\/(?:[\w-]+\/|chunks\/[\w.-]+\/)?[\w-][\w.-]*\.mjs)$/;

const TYPES = { js: 'text/javascript', mjs: 'text/javascript', css: 'text/css', html: 'text/html' };

const pagesFolder = () => PAGES.map((path) => fileURLToPath(new URL(path, import.meta.url))).find(existsSync);

/** The script for a page whose text may hold diagrams. Without the app's pages beside it the server has none. */
export function diagramScript(markup: string): string | undefined {
  return markup.includes('<code class="language-') && pagesFolder() ? `/${DOC_DIAGRAMS}` : undefined;
}

/** Serves the app's own way of drawing diagrams to the browsers of those who read a doc there. */
export function diagramRoutes(site: App): void {
  async function send(reply: FastifyReply, name: string, headers = {}) {
    const folder = pagesFolder();
    const body = folder && (await readFile(join(folder, name)).catch(() => null));
    if (!body) throw notFound('Nothing here.');
    const type = TYPES[name.slice(name.lastIndexOf('.') + 1) as keyof typeof TYPES];
    reply.headers({
      'Content-Type': `${type}; charset=utf-8`,
      'Cache-Control': 'public, max-age=3600',
      'X-Content-Type-Options': 'nosniff',
      // The frame has no origin.
      'Access-Control-Allow-Origin': '*',
      ...headers,
    });
    return reply.send(body);
  }

  const policy = { 'Content-Security-Policy': `${DIAGRAM_POLICY}; frame-ancestors 'self'` };
  site.get(`/${DIAGRAM_FRAME}`, (_request, reply) => send(reply, DIAGRAM_FRAME, policy));
  site.get(`/${DOC_DIAGRAMS}`, (_request, reply) => send(reply, DOC_DIAGRAMS));
  site.get<{ Params: { '*': string } }>('/assets/*', async ({ params }, reply) => {
    if (!FILE.test(params['*'])) throw notFound('Nothing here.');
    return send(reply, join('assets', params['*']));
  });
}
