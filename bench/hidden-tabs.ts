import type { Page } from 'playwright-core';
import { callAsPerson } from '../e2e/agent-app';
import { showPage } from '../e2e/desktop-app';
import { type FullWorkspace, startFullWorkspace } from '../e2e/full-workspace';
import { settleScreen } from '../e2e/screens';

/** Longer than the slowest poll takes to come round. */
const WATCH_MS = 65_000;
/** For what the screens had begun before they were hidden. */
const GRACE_MS = 3000;
/** It asks for nothing itself. */
const EMPTY_PAGE = '/nowhere';

const NEEDED = [
  // The sidebar: its sessions, workspaces and inbox.
  /^GET \/api\/rooms\?.*archived=0/,
  /^GET \/api\/(orgs|notifications)$/,
  // The offline copy.
  /^GET \/api\/rooms\/[^/]+\/export/,
  // A socket's answer to the server's ping.
  /^says 3$/,
];

/** Not every screen has a link that leads to it, so this takes the shell's own action from what React has drawn. */
const openTab = (page: Page, href: string) =>
  page.evaluate(`{
    let fiber = Object.entries(document.querySelector('main')).find(([key]) => key.startsWith('__reactFiber'))[1];
    while (!fiber.memoizedProps?.openTab) fiber = fiber.return;
    fiber.memoizedProps.openTab(${JSON.stringify(href)});
  }`);

/** Something of every kind that a screen shows. */
async function changeThings({ app, ids, teammates }: FullWorkspace): Promise<void> {
  const { orgId, roomId } = ids;
  const call = (method: string, path: string, body?: object) => callAsPerson(app, method, path, body);
  const designer = teammates[0]!;
  const { members } = await call('GET', `/orgs/${orgId}/members`);
  const { agents } = (await call('GET', `/rooms/${roomId}/export`)).room;
  const socket = await designer.socket({ roomId });
  socket.emit('space-message', 'Are you there, @Owner?');
  socket.emit('plove-message', agents[0].id, 'Sum up the week, please.', { space: { origin: 'space' } });
  await designer.call('POST', `/dms/${members[0].userId}/messages`, { orgId, content: 'One more thing.' });
  await call('POST', `/rooms/${roomId}/spaces`, { name: 'later' });
  await call('POST', '/rooms', { name: 'Receipts', orgId });
  await call('POST', '/docs', { orgId, roomId, title: 'Fees', content: 'Two cents a payout.' });
  await call('PATCH', `/issues/${ids.issueId}`, { status: 'done' });
  await call('POST', `/automations/${ids.reportId}/run`, {});
  await call('POST', `/brain/${orgId}/memories`, {
    scope: 'shared',
    kind: 'note',
    title: 'Fees',
    content: 'Two cents.',
  });
  const { personal } = await call('GET', `/integrations/${orgId}/connections`);
  await call('POST', `/integrations/${orgId}/connections/${personal[0].id}/test`, {});
}

/** What a window asks of the server while every screen is open in a tab that nobody looks at. */
export async function run() {
  const workspace = await startFullWorkspace();
  if (!workspace) throw new Error('The agent tools could not be installed.');
  try {
    const { app, page, screens } = workspace;
    const asked: string[] = [];
    page.on('request', (request) => {
      const url = request.url();
      if (url.startsWith(app.serverUrl) && request.method() !== 'OPTIONS')
        asked.push(`${request.method()} ${url.slice(app.serverUrl.length)}`);
    });
    page.on('websocket', (socket) => {
      asked.push(`opens ${new URL(socket.url()).search}`);
      socket.on('framesent', ({ payload }) => asked.push(`says ${payload.slice(0, 80)}`));
    });
    await showPage(page, EMPTY_PAGE);
    await page.locator('main').waitFor();
    for (const screen of screens) {
      await openTab(page, screen.href);
      await settleScreen(page, screen);
    }
    await openTab(page, EMPTY_PAGE);
    const hidden = await page.locator('main > [aria-hidden=true] > .contain-strict').count();
    if (hidden < screens.length) throw new Error(`Only ${hidden} tabs have stayed.`);
    await page.waitForTimeout(GRACE_MS);

    asked.length = 0;
    await Promise.all([changeThings(workspace), page.waitForTimeout(WATCH_MS)]);
    const others = asked.filter((each) => !NEEDED.some((needed) => needed.test(each)));
    if (others.length === asked.length) throw new Error('Not even the sidebar was heard.');
    const { length } = others;
    return [
      {
        name: `requests and socket messages of ${screens.length} screens in hidden tabs`,
        value: length,
        limit: '0',
        ok: length === 0,
      },
      ...[...new Set(others)].map((name) => ({ name, value: others.filter((each) => each === name).length })),
      {
        name: `those of the sidebar, the offline copy and pings, in ${WATCH_MS / 1000} s`,
        value: asked.length - length,
      },
    ];
  } finally {
    await workspace.close();
  }
}
