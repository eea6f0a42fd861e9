import { browserPerson } from '../accounts/browser-session';
import { personOrSignIn } from '../accounts/sign-in-pages';
import type { App, Workshop } from '../core/app';
import { html } from '../site/html';
import { sendPage } from '../site/page';
import { inviteByCode, joinByInvite } from './join';

type Request = { Params: { code: string } };

/** What an invite link shows in a browser, to people with an account and without. */
export function registerInvitePage(site: App, shop: Workshop): void {
  const { db } = shop;
  const invitedTo = (code: string) =>
    db
      .prepare<[string], { name: string; picture_id: string | null; members: number }>(
        'SELECT name, picture_id, (SELECT count(*) FROM members WHERE org_id = id) AS members FROM orgs WHERE id = ?',
      )
      .get(inviteByCode(db, code).org_id)!;

  site.get<Request>('/org-invite/:code', (request, reply) => {
    const org = invitedTo(request.params.code);
    const person = browserPerson(db, request);
    const next = encodeURIComponent(request.url);
    return sendPage(reply, {
      title: `Join ${org.name}`,
      body: html`${org.picture_id && html`<p><img class="picture" src="/pictures/${org.picture_id}" alt=""></p>`}
<h1>Join ${org.name}</h1>
<p>You’re invited to work together in Nuvra. ${org.members === 1 ? '1 person is' : `${org.members} people are`} there already.</p>
${
  person
    ? html`<form method="post"><button>Join as ${person.name}</button></form>
<form method="post" action="/sign-out"><input type="hidden" name="next" value="${request.url}"><button class="quiet">Use another account</button></form>`
    : html`<a class="button" href="/sign-up?next=${next}">Create an account</a>
<p>Have one? <a href="/sign-in?next=${next}">Sign in</a></p>`
}`,
    });
  });

  site.post<Request>('/org-invite/:code', (request, reply) => {
    const person = personOrSignIn(shop, request, reply);
    if (!person) return reply;
    const org = invitedTo(request.params.code);
    joinByInvite(db, person.id, request.params.code);
    return sendPage(reply, {
      title: org.name,
      body: html`<h1>Welcome to ${org.name}</h1>
<p>Open the Nuvra app and choose ${org.name} at the top of the sidebar.</p>`,
    });
  });
}
