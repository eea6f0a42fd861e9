import { hasAccounts } from '../accounts/people';
import type { Feature, ServerContext } from '../core/app';
import { type Html, html } from '../core/pages/html';
import { failureLine, sendPage } from '../core/pages/page';
import { registerFonts } from './fonts';
import { registerRoomPage } from './room-page';
import { registerInvitePage } from './workspace-invite-page';

const PAGES: { path: string; title: string; text: (ctx: ServerContext) => Html }[] = [
  {
    path: '/',
    title: 'Nuvra is running',
    text: ({ db }) =>
      hasAccounts(db)
        ? html`<p>This is its workspace server. Open the Nuvra app to use it.</p>`
        : html`<p>This is its workspace server, and it has no account yet.</p>
            <p><a href="/sign-up">Create the first account</a></p>`,
  },
  {
    path: '/download',
    title: 'Get the app',
    text: (
      ctx,
    ) => html`<p>This server doesn’t hand out the app. Ask whoever runs it for Nuvra’s folder, and start the app
        there with this server’s address. It needs Node.js 22 or newer, git, and Chromium, Chrome or Edge.</p>
      <p><code>node scripts/start.mjs --server-url=${ctx.serverUrl()}</code></p>
      <p>From then on a plain <code>npm start</code> comes here too.</p>
      <p>Once you have signed in, the computer shows up under Machines by itself.</p>`,
  },
  {
    path: '/cli-pair',
    title: 'Connect a machine',
    text: () => html`<p>A computer without the app needs no pairing. In the Nuvra app, open Machines and choose
        “Add machine”, then “Your server or VM”. Run the command that it shows on that computer: it installs
        <code>nuvra</code>, connects and starts it.</p>
      <p>That works on Linux and macOS. On Windows, <a href="/download">use the app</a>.</p>`,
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
    registerRoomPage(pages);
    for (const { path, title, text } of PAGES) {
      pages.get(path, (_request, reply) => sendPage(reply, { title, body: html`<h1>${title}</h1>${text(ctx)}` }));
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
