import { openInAppLink, roomLinkPath } from '../../common/room-link';
import type { App } from '../core/app';
import { html } from '../core/pages/html';
import { sendFailurePage, sendPage } from '../core/pages/page';

/** Where a room's web link ends. It looks no room up, so it can't tell a stranger whether one exists. */
export function registerRoomPage(pages: App): void {
  pages.get('/room/:id', ({ url }, reply) => {
    const path = roomLinkPath(url);
    if (!path) return sendFailurePage(reply, 404, 'That is no link to a session.');
    return sendPage(reply, {
      title: 'Open Nuvra',
      body: html`<h1>This link leads to a session</h1>
<p>Sessions open in the Nuvra app.</p>
<a class="button" href="${openInAppLink(path)}">Open Nuvra</a>
<p>If nothing opens, start the app yourself: the session stands among your sessions there.</p>`,
    });
  });
}
