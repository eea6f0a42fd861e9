/*
 * Drives the desktop app, with stubs in place of the model, the mail server and Slack, through
 * what several people do in one room: messages to two agents, invites and roles, a flag sent to
 * Slack, full screen, and the controls each role gets. beforeAll opens the room, and nearly all
 * tests go on in the same page and room, so each closes its dialogs and leaves no run waiting for
 * the next. The guest and the colleague act through server calls and a socket, while the owner
 * mostly clicks. The last test makes a team and two rooms of its own.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { enter } from '../src/server/testing/room';
import { agentToolsBin } from '../test/agent-tools';
import { type StubMail, startStubMail } from '../test/stub-mail';
import { startStubModel } from '../test/stub-model.mjs';
import { type StubSlack, startStubSlack } from '../test/stub-slack';
import { callAsPerson, openRoom, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, showSessions, signIn } from './desktop-app';
import { addTeammate, type Teammate } from './teammate';

/**
 * Awaited at the top level because skipIf needs the answer while the tests are being collected,
 * before beforeAll runs.
 */
const bin = await agentToolsBin();
const withTools = test.skipIf(!bin);
/**
 * Sets only how often a poll looks again, in milliseconds. How long it goes on is left to the
 * default.
 */
const SLOW = { interval: 100 };

/**
 * Set in beforeAll, and left undefined when there are no tools or a start fails, which is why
 * afterAll uses optional calls.
 */
let model: Awaited<ReturnType<typeof startStubModel>>;
let mail: StubMail;
let slack: StubSlack;
let app: DesktopApp;
let page: Page;
let guest: Teammate;
let colleague: Teammate;
let roomId: string;
let agentIds: string[];

beforeAll(async () => {
  if (!bin) return;
  [model, mail, slack] = await Promise.all([startStubModel(), startStubMail(), startStubSlack()]);
  // Sends the app's mail and Slack posts to the stubs, where the tests read them back.
  const env = { NUVRA_SMTP_URL: mail.smtpUrl, NUVRA_MAIL_FROM: mail.from, NUVRA_SLACK_HOOKS: slack.url };
  const prepare = (home: string) => {
    // The two folders are the scope paths of Bolt and Patch below. Making them also makes the
    // project folder, which git init needs as its working directory.
    for (const part of ['api', 'web']) mkdirSync(join(home, 'project', part), { recursive: true });
    execFileSync('git', ['init', '-q'], { cwd: join(home, 'project') });
  };
  app = await startAppWithTools(bin, model.url, prepare, env);
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
  guest = addTeammate(app, 'Guest');
  colleague = addTeammate(app, 'Colleague');
  ({ roomId, agentIds } = await openRoom(app, 'Payout retries', [
    { label: 'Bolt', backend: 'claude-code', scopePath: 'api' },
    { label: 'Patch', backend: 'codex', scopePath: 'web' },
  ]));
});

afterAll(async () => {
  guest?.close();
  colleague?.close();
  await app?.close();
  await model?.stop();
  mail?.stop();
  slack?.stop();
});

/**
 * A function, since page has no value until beforeAll has run. A string matches any part of a name
 * in any case, so a pattern with ^ is used where the beginning has to fit.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name });
const settings = () => page.getByRole('dialog', { name: 'Session settings' });

/**
 * Exact, because "Full screen" would otherwise match "Exit full screen" as well.
 */
async function chooseInMenu(item: string): Promise<void> {
  await button('More room actions').click();
  await page.getByRole('menu').getByText(item, { exact: true }).click();
}
async function openSettings(tab: string): Promise<void> {
  await chooseInMenu('Session settings');
  await settings().getByRole('navigation').getByRole('button', { name: tab }).click();
}
/**
 * Escape goes to whatever has the focus, so the caller names the layer that should close. Waiting
 * until it is gone keeps the next click from landing on it.
 */
async function escapeFrom(layer: ReturnType<Page['locator']>): Promise<void> {
  await page.keyboard.press('Escape');
  await layer.waitFor({ state: 'detached' });
}

withTools('a broadcast reaches both tools, and with approvals on an edit waits', async () => {
  const broadcast = async (text: string) => {
    await page.getByPlaceholder('Message 2 agents…').fill(text);
    await page.keyboard.press('Enter');
  };
  // Asks the server and not the page, so that an agent counts as idle only once its run has ended
  // there too.
  const statuses = async () => {
    const { room } = await callAsPerson(app, 'GET', `/rooms/${roomId}/export`);
    return room.agents.map(({ status }: { status: string }) => status);
  };
  // Scripted before the message goes out. Both agents answer from this one script, hence the count
  // of 2.
  model.play([{ say: 'Heard it.' }]);
  await button('Visible agents').click();
  await broadcast('Say something');
  await expect.poll(() => page.getByText('Heard it.', { exact: true }).count(), SLOW).toBe(2);
  // A broadcast to agents that are still working is not sent, as the end of this test shows, so
  // both must be idle before the next one.
  await expect.poll(statuses, SLOW).toEqual(['idle', 'idle']);
  await escapeFrom(page.getByRole('dialog'));

  await openSettings('General');
  await settings().getByLabel('Approval gates').selectOption({ label: 'Approve all tools' });
  await settings().getByText('All edits & shell').waitFor();
  await escapeFrom(settings());

  // Both agents get as far as the write and stop there, which makes two "Allow once" buttons.
  model.play([{ write: 'notes.txt', content: 'one\n' }, { say: 'Written.' }]);
  await button('Visible agents').click();
  await broadcast('Write the notes');
  await expect.poll(() => button('Allow once').count(), SLOW).toBe(2);
  // The empty name stands for the project folder itself, so a file written outside an agent's own
  // folder would be found too.
  for (const folder of ['', 'api', 'web'])
    expect(existsSync(join(app.home, 'project', folder, 'notes.txt'))).toBe(false);

  // Both agents still wait for approval, so the text is refused and has to stay in the field for
  // another try.
  await broadcast('One more thing');
  await page.getByText('Not sent to Bolt and Patch, who are still working.').waitFor();
  await expect.poll(() => page.getByPlaceholder('Message 2 agents…').inputValue()).toBe('One more thing');
  await escapeFrom(page.getByRole('dialog'));
  // The waiting runs are ended without an approval, or they would keep both agents busy in the
  // tests that follow.
  for (const agentId of agentIds) await abortRun(agentId);
  await expect.poll(statuses, SLOW).toEqual(['idle', 'idle']);
  await page.getByTitle('How agents are laid out').click();
  await page.getByRole('menuitemradio', { name: /^Tabs/ }).click();
});

/** Its answer is empty, which is no JSON. */
const abortRun = (agentId: string) =>
  callAsPerson(app, 'POST', `/rooms/${roomId}/abort`, { agentId }).catch(
    (error) => error instanceof SyntaxError || Promise.reject(error),
  );

withTools('a guest comes by a viewer link, is made an editor, and is removed', async () => {
  await openSettings('Access & sharing');
  await button(/^Invite links/).click();
  const invites = page.getByRole('dialog', { name: 'Invite management' });
  // 2.5 has to be refused with a message. The 1 that follows makes a link that the guest's join
  // uses up, shown further down as "1/1 uses · expired".
  await invites.getByLabel('Max uses').fill('2.5');
  await button('New link').click();
  await invites.getByText('Give a whole number of uses.').waitFor();
  await invites.getByLabel('Max uses').fill('1');
  await button('New link').click();
  const code = await invites.getByRole('listitem').locator('p').first().textContent();
  await button('New link').waitFor();
  await guest.call('POST', `/auth/invite/${code}/join`);

  // Chosen after the first link was made, which therefore remains a viewer's.
  await invites.getByText('Can plove', { exact: true }).click();
  await invites.getByRole('tab', { name: 'Send email' }).click();
  // Two entries, of which only one is an address. The button counts both, and afterwards the field
  // holds just "nobody", the one that could not be sent.
  await invites.getByLabel('Email addresses to invite').fill('colleague@example.com, nobody');
  await button('Send 2 invites').click();
  // The code is the last part of the mailed link's path.
  await colleague.call('POST', `/auth/invite/${(await mail.linkTo('colleague@example.com')).split('/').at(-1)}/join`);
  await invites.getByText(/^Viewer .* 1\/1 uses · expired$/).waitFor();
  await expect.poll(() => invites.getByLabel('Email addresses to invite').inputValue()).toBe('nobody');
  await escapeFrom(invites);

  const window = await enter(guest, roomId);
  // Scripted once for two messages: the first is refused while the guest is a viewer, and the
  // second, sent as an editor, gets this reply.
  model.play([{ say: 'Hello, guest.' }]);
  window.socket.emit('plove-message', agentIds[0], 'May I?', null);
  await vi.waitFor(() => expect(window.errors).toEqual(['Viewers can’t message agents.']), SLOW);

  await openSettings('Access & sharing');
  await button(/^Members and roles/).click();
  const row = page.getByRole('listitem').filter({ hasText: 'guest@example.com' });
  await row.getByLabel('Role of Guest').selectOption('editor');
  // The guest writes again only when the new role is on view. The same socket is used, so the role
  // has to take effect without a new connection.
  await row.locator('span', { hasText: /^Editor$/ }).waitFor();
  window.socket.emit('plove-message', agentIds[0], 'May I now?', null);
  await vi.waitUntil(() => window.messages.some(({ content }) => content === 'Hello, guest.'), SLOW);

  // Escape closes the question, and not the roster under it.
  await row.getByRole('button', { name: 'Remove' }).click();
  await escapeFrom(page.getByRole('dialog'));
  // This click works only if the roster is still open after the Escape above.
  await row.getByRole('button', { name: 'Remove' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Remove' }).click();
  await row.waitFor({ state: 'detached' });
  await vi.waitFor(() => expect(window.kicked).toBe('You were removed from the session'));
  await escapeFrom(page.getByRole('complementary', { name: 'Members' }));
});

withTools('a flag arrives in Slack, and its link opens the room and acknowledges it', async () => {
  await openSettings('Notifications');
  await settings().getByRole('button', { name: 'Connect' }).click();
  // The address begins with the stub's own URL, so the flag's post ends up in slack.posts.
  await page.getByLabel('Incoming webhook URL').fill(`${slack.url}/services/hook`);
  await page.keyboard.press('Enter');
  await page.getByText('Connected · …hook').waitFor();
  await escapeFrom(page.getByRole('dialog', { name: 'Slack settings' }));

  await openSettings('Notifications');
  await button(/^Flag for review/).click();
  const flag = page.getByRole('dialog', { name: 'Flag for review' });
  await flag.getByLabel('Note (optional)').fill('Is the backoff right?');
  await flag.getByRole('button', { name: 'Flag for review' }).click();
  await flag.waitFor({ state: 'detached' });
  // Slack writes a link as the address, a bar and a label between angle brackets, and the group
  // takes what stands before the bar. The list is empty until the post arrives, so waitUntil goes
  // on until there is a first one.
  const link = /<(http[^|]+)\|/.exec((await vi.waitUntil(() => slack.posts[0], SLOW)).text)![1]!;
  // The link leads to a web page, and that page holds the address with the nuvra: scheme that
  // opens the app.
  const appLink = /href="(nuvra:[^"]+)"/.exec(await (await fetch(link)).text())![1]!;

  // Leaves the room first, so that it is the link that brings it back. The same page is looked at
  // afterwards, so the link must arrive in the window already open.
  await showSessions(page);
  await page.locator('main').getByText('Payout retries').first().waitFor();
  await app.startAgain(appLink);
  await page.locator('#review-pings').getByText('Acked by Owner').waitFor();
});

withTools('in full screen the settings show, and the menu leads out again', async () => {
  const isFullScreen = () => page.evaluate('document.fullscreenElement !== null');
  await chooseInMenu('Full screen');
  await expect.poll(isFullScreen).toBe(true);
  await openSettings('Danger zone');
  // A browser paints only the full-screen element and what is in it, so a dialog attached
  // elsewhere in the document would exist and yet not be seen.
  expect(await page.evaluate(`document.fullscreenElement.querySelector('[aria-modal]') !== null`)).toBe(true);
  // Closed by its button, since Escape is also a browser's key for leaving full screen, and that
  // is left to the menu here.
  await button('Close settings').click();
  await chooseInMenu('Exit full screen');
  await expect.poll(isFullScreen).toBe(false);
});

withTools('each role is offered what the server lets it do', async () => {
  const me = (await callAsPerson(app, 'GET', `/rooms/${roomId}`)).ownerId;
  // The colleague makes the team and can therefore change the person's role in it for each row
  // below.
  const team = (await colleague.call('POST', '/orgs', { name: 'Team' })).org.id;
  const { invite } = await colleague.call('POST', `/orgs/${team}/invites`, {});
  await callAsPerson(app, 'POST', `/orgs/invites/${invite.code}/join`);
  const own = (await callAsPerson(app, 'POST', '/rooms', { name: 'Own', orgId: team })).id;
  const theirs = (await colleague.call('POST', '/rooms', { name: 'Theirs', orgId: team })).id;
  await callAsPerson(app, 'POST', `/rooms/${theirs}/open`);

  // The second and third rows differ only in the team role: an editor manages the room as a team
  // admin and not as a member. Only the viewer can't flag, and only the owner can't leave.
  const ROLES = [
    { room: own, role: 'owner', inTeam: 'member', manages: true, flags: true, leaves: false },
    { room: theirs, role: 'editor', inTeam: 'admin', manages: true, flags: true, leaves: true },
    { room: theirs, role: 'editor', inTeam: 'member', manages: false, flags: true, leaves: true },
    { room: theirs, role: 'viewer', inTeam: 'member', manages: false, flags: false, leaves: true },
  ];
  for (const { room, role, inTeam, manages, flags, leaves } of ROLES) {
    await colleague.call('PATCH', `/orgs/${team}/members/${me}`, { role: inTeam });
    if (role !== 'owner') await colleague.call('PATCH', `/rooms/${room}/members/${me}`, { role });
    await showPage(page, `/room/${room}`);
    await openSettings('General');
    await expect.poll(() => settings().getByLabel('Approval gates').isEnabled()).toBe(manages);
    await settings()
      .getByText(`You: ${{ owner: 'Host', editor: 'Editor', viewer: 'Viewer' }[role]}`)
      .waitFor();
    // False if the tab is missing or if it lacks the control. Counting does not wait, so an early
    // look may miss what is still loading, and the poll below repeats the whole round.
    const offers = async (tab: string, control: RegExp) => {
      const link = settings().getByRole('navigation').getByRole('button', { name: tab });
      if ((await link.count()) === 0) return false;
      await link.click();
      return (await settings().getByRole('button', { name: control }).count()) > 0;
    };
    const offered = async () => ({
      manages: [await offers('Notifications', /^Connect$/), await offers('Danger zone', /^Stop this session/)],
      flags: await offers('Notifications', /^Flag for review/),
      leaves: await offers('Danger zone', /^Leave session/),
    });
    // Both managing controls are listed singly, so a failure shows which one is wrong, and the
    // message names the row, as in "editor, admin".
    await expect
      .poll(offered, { message: `${role}, ${inTeam}` })
      .toEqual({ manages: [manages, manages], flags, leaves });
    // Any rejection counts as not allowed, even an answer that is no JSON.
    const allowed = (method: string, path: string, body: object) =>
      callAsPerson(app, method, path, body).then(
        () => true,
        () => false,
      );
    // Asks the server directly for what the controls would do, so a control that is merely hidden
    // is not enough. Calls that are allowed really change the room.
    expect([
      await allowed('PATCH', `/rooms/${room}/settings`, { approvalMode: 'all' }),
      await allowed('PATCH', `/rooms/${room}/visibility`, { visibility: 'team' }),
      await allowed('POST', `/auth/${room}/invite`, {}),
      await allowed('DELETE', `/rooms/${room}/slack-webhook`, {}),
    ]).toEqual([manages, manages, manages, manages]);
  }

  // The last row has left the settings of this very room open, and the removal has to close them
  // along with the room.
  await colleague.call('POST', `/rooms/${theirs}/members/remove`, { userId: me });
  await page.getByText('You were removed from the session').waitFor();
  expect(await settings().count()).toBe(0);
});
