import { hasAccounts } from '../accounts/people';
import type { Feature, ServerContext } from '../core/app';
import { type Html, html } from '../core/pages/html';
import { sendPage } from '../core/pages/page';
import { registerAppPages } from './app-pages';
import { registerFonts } from './fonts';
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

/** What people's browsers find here beside the pages of the other features. */
export const site: Feature = {
  name: 'site',
  migrations: [],
  register(_api, ctx, pages) {
    registerFonts(pages);
    registerInvitePage(pages, ctx);
    registerAppPages(pages);
    for (const { path, title, text } of PAGES) {
      pages.get(path, (_request, reply) => sendPage(reply, { title, body: html`<h1>${title}</h1>${text(ctx)}` }));
    }
  },
};
