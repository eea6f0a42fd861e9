import type { Feature } from '../core/app';
import { html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { registerFonts } from './fonts';
import { registerInvitePage } from './workspace-invite-page';

const PAGES: { path: string; title: string; text: string }[] = [
  { path: '/', title: 'Nuvra is running', text: 'This is its workspace server. Open the Nuvra app to use it.' },
  {
    path: '/download',
    title: 'Get the app',
    text: 'This server hands out no installers. Ask whoever runs it for the app, or start it from its source folder.',
  },
  {
    path: '/cli-pair',
    title: 'Connect a machine',
    text: 'Open Machines in the Nuvra app and choose “Add machine”. It shows the command to run here.',
  },
];

/** Where browser sign-ins to other services end, with the query parameter that tells how. */
const RETURNS = [
  { path: '/integrations', outcome: 'composio' },
  { path: '/settings', outcome: 'github' },
];

/** Anybody can write such an address, so it has room for a sentence and no more. */
const MAX_MESSAGE = 200;

/** What people's browsers find here beside the pages of the other features. */
export const site: Feature = {
  name: 'site',
  migrations: [],
  register(_api, ctx, pages) {
    registerFonts(pages);
    registerInvitePage(pages, ctx);
    for (const { path, title, text } of PAGES) {
      pages.get(path, (_request, reply) => sendPage(reply, { title, body: html`<h1>${title}</h1><p>${text}</p>` }));
    }
    for (const { path, outcome } of RETURNS) {
      pages.get<{ Querystring: Record<string, string> }>(path, ({ query }, reply) => {
        const title = !query[outcome] ? 'Open Nuvra' : query[outcome] === 'error' ? 'That didn’t work' : 'Connected';
        const why = query[outcome] === 'error' ? query.message?.slice(0, MAX_MESSAGE) : null;
        const body = html`<h1>${title}</h1>${failureLine(why)}<p>You can go back to the app.</p>`;
        return sendPage(reply, { title, body });
      });
    }
  },
};
