import type { FastifyReply } from 'fastify';
import { LINKED_PAGES, linkedPath, openInAppLink } from '../../common/app-link';
import type { App } from '../core/app';
import { html } from '../core/pages/html';
import { failureLine, sendFailurePage, sendPage } from '../core/pages/page';

/** Anybody can write such an address, so it has room for a sentence and no more. */
const MAX_MESSAGE = 200;

/** Where a browser sign-in to another service ends. */
function sendReturn(reply: FastifyReply, outcome: string, message?: string) {
  const title = outcome === 'error' ? 'That didn’t work' : 'Connected';
  const why = outcome === 'error' ? message?.slice(0, MAX_MESSAGE) : null;
  return sendPage(reply, {
    title,
    body: html`<h1>${title}</h1>${failureLine(why)}<p>You can go back to the app.</p>`,
  });
}

/** Where the web link of a page of the app ends. It looks nothing up, so it can't tell a stranger what exists. */
export function registerAppPages(pages: App): void {
  pages.get('/room/:id', ({ url }, reply) => {
    const path = linkedPath(url);
    if (!path) return sendFailurePage(reply, 404, 'That is no link to a session.');
    return sendPage(reply, {
      title: 'Open Nuvra',
      body: html`<h1>This link leads to a session</h1>
<p>Sessions open in the Nuvra app.</p>
<a class="button" href="${openInAppLink(path)}">Open Nuvra</a>
<p>If nothing opens, start the app yourself: the session stands among your sessions there.</p>`,
    });
  });
  for (const route of LINKED_PAGES.flatMap((page) => [`/${page}`, `/${page}/:id`])) {
    pages.get<{ Querystring: Record<string, string> }>(route, ({ url, query }, reply) => {
      const outcome = query.composio || query.github;
      if (outcome) return sendReturn(reply, outcome, query.message);
      const path = linkedPath(url);
      if (!path) return sendFailurePage(reply, 404, 'That link isn’t complete.');
      return sendPage(reply, {
        title: 'Open Nuvra',
        body: html`<h1>This link leads into Nuvra</h1>
<p>It opens in the Nuvra app.</p>
<a class="button" href="${openInAppLink(path)}">Open Nuvra</a>
<p>If nothing opens, start the app yourself, then press the button again.</p>`,
      });
    });
  }
}
