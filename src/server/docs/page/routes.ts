import { browserPerson } from '../../accounts/browser-session';
import { personOrSignIn } from '../../accounts/sign-in-pages';
import type { App, ServerContext } from '../../core/app';
import { notFound } from '../../core/failure';
import { html } from '../../core/pages/html';
import { sendPage } from '../../core/pages/page';
import { readStoredFile, sendFile } from '../../uploads/file-store';
import { uploadIn } from '../../uploads/uploads';
import { docsNaming } from '../doc';
import { docAccess, readableDoc } from '../rights';
import { diagramRoutes, diagramScript } from './diagrams';
import { docHtml } from './doc-html';
import style from './reading.css?raw';

const UNAVAILABLE = 'This doc may have been removed, or it isn’t shared with you.';
const NOT_INDEXED = { 'X-Robots-Tag': 'noindex, nofollow' };

/** Where a doc's link leads in a browser. An unknown doc and one that isn't shared get the same answers. */
export function docPageRoutes(site: App, ctx: ServerContext): void {
  const { db } = ctx;
  diagramRoutes(site);

  site.get<{ Params: { id: string } }>('/docs/:id', async (request, reply) => {
    reply.headers(NOT_INDEXED);
    let access = docAccess(db, null, request.params.id);
    if (!access) {
      const person = personOrSignIn(ctx, request, reply);
      if (!person) return reply;
      access = readableDoc(db, person, request.params.id, UNAVAILABLE);
    }
    const { title, summary, author_label, updated_at } = access.doc;
    const text = await docHtml(ctx)(access.doc);
    return sendPage(reply, {
      title,
      style,
      script: diagramScript(text.text),
      body: html`<header>
<h1>${title}</h1>
${summary && html`<p class="summary">${summary}</p>`}
<p class="meta">${author_label && `${author_label} · `}Updated ${new Date(updated_at).toLocaleDateString('en', { dateStyle: 'long' })}</p>
</header>
<article>${text}</article>`,
    });
  });

  site.get<{ Params: { id: string; fileId: string } }>('/docs/:id/files/:fileId', async (request, reply) => {
    const { id, fileId } = request.params;
    const { doc } = readableDoc(db, browserPerson(db, request), id, UNAVAILABLE);
    if (!doc.room_id || !docsNaming(db, doc.room_id, fileId).some((each) => each.id === doc.id)) {
      throw notFound('That file is gone.');
    }
    const upload = uploadIn(db, doc.room_id, fileId);
    // The sharing can end at any time.
    reply.headers({ ...NOT_INDEXED, 'Cache-Control': 'no-store' });
    return sendFile(reply, upload, await readStoredFile(ctx, doc.room_id, fileId));
  });
}
