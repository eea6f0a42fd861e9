import type { App, ServerContext } from '../core/app';
import { html } from '../core/pages/html';
import { sendPage } from '../core/pages/page';
import { browserPerson } from './browser-session';
import { personOrSignIn } from './sign-in-pages';

type Request = { Params: { code: string } };

/** What an invite link shows in a browser, to people with an account and without. */
export interface InvitePage {
  /** The beginning of the links, before the code. */
  path: string;
  /** What the invite is to; fails with a sentence when it isn't valid any more. */
  about(code: string): { name: string; pictureId?: string | null; line: string };
  join(personId: string, code: string): void;
  /** Where the person finds it in the app. */
  next(name: string): string;
}

export function serveInvitePage(site: App, ctx: ServerContext, { path, about, join, next }: InvitePage): void {
  site.get<Request>(`${path}/:code`, (request, reply) => {
    const { name, pictureId, line } = about(request.params.code);
    const person = browserPerson(ctx.db, request);
    const back = encodeURIComponent(request.url);
    return sendPage(reply, {
      title: `Join ${name}`,
      body: html`${pictureId && html`<p><img class="picture" src="/pictures/${pictureId}" alt=""></p>`}
<h1>Join ${name}</h1>
<p>${line}</p>
${
  person
    ? html`<form method="post"><button>Join as ${person.name}</button></form>
<form method="post" action="/sign-out"><input type="hidden" name="next" value="${request.url}"><button class="quiet">Use another account</button></form>`
    : html`<a class="button" href="/sign-up?next=${back}">Create an account</a>
<p>Have one? <a href="/sign-in?next=${back}">Sign in</a></p>`
}`,
    });
  });

  site.post<Request>(`${path}/:code`, (request, reply) => {
    const person = personOrSignIn(ctx, request, reply);
    if (!person) return reply;
    const { name } = about(request.params.code);
    join(person.id, request.params.code);
    return sendPage(reply, {
      title: name,
      body: html`<h1>Welcome to ${name}</h1>
<p>${next(name)}</p>`,
    });
  });
}
