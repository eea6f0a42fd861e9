/** Every screen and tab of the full workspace, and how to get each on view. */
import type { Page } from 'playwright-core';
import { WAIT_MS } from '../test/limits';
import { openAgentChat } from './agent-app';
import { showPage } from './desktop-app';
import { openPanelTab, terminalShows } from './panel-steps';

/**
 * What has to exist before the screens can be opened, each known by its id.
 */
type Made = 'org' | 'room' | 'splitRoom' | 'emptyRoom' | 'issue' | 'draftIssue' | 'automation' | 'report';
/**
 * The template adds Id to each word, so 'org' gives the key orgId and 'doc' gives docId. A new
 * word here makes its id required of every caller of screensOf.
 */
export type Ids = Record<`${Made | 'doc' | 'skill' | 'swarm' | 'thread'}Id`, string>;

/**
 * Made by screensOf and used by openScreen, which goes to href, then runs reach if there is one,
 * and last waits for shows.
 */
export interface Screen {
  /** Fit for a file's name. */
  name: string;
  /**
   * Several screens may have the same address and differ only in reach, as those of the room do.
   */
  href: string;
  /** Leads from the address to a view that has none of its own. */
  reach?: (page: Page) => Promise<unknown>;
  /** Words that are there only once its data are. */
  shows: string;
}

/** In one step: the focus may go to a field in between. */
const tab = (name: string) => (page: Page) => page.getByRole('tab', { name }).first().dispatchEvent('click');
/**
 * Gives back a function and does nothing until that gets a page, so it can serve as reach. The
 * event is dispatched straight to the first match, without moving the mouse or checking that
 * something covers the button.
 */
const press = (name: string | RegExp) => (page: Page) =>
  page.getByRole('button', { name }).first().dispatchEvent('click');

/**
 * Only builds the list and touches no page. Names have to differ, as they are meant for files. The
 * words in shows must match the data that was made beforehand, so a change to either needs the
 * other changed too.
 */
export function screensOf(ids: Ids): Screen[] {
  // The helpers below all end here. For example, tabs turns 'knowledge' with the key graph into
  // the name knowledge-graph and the address /knowledge?tab=graph, so its href must not have a
  // query yet. With clicked, the label is both what gets clicked and, in lower case, the end of
  // the name: Built-in becomes skills-built-in.
  const at = (name: string, href: string, shows: string, reach?: Screen['reach']) => ({ name, href, shows, reach });
  /** Tabs that the address names. */
  const tabs = (name: string, href: string, shown: Record<string, string>) =>
    Object.entries(shown).map(([id, shows]) => at(`${name}-${id}`, `${href}?tab=${id}`, shows));
  /** Tabs that only a click opens. */
  const clicked = (name: string, href: string, shown: Record<string, string>, open = tab) =>
    Object.entries(shown).map(([label, shows]) => at(`${name}-${label.toLowerCase()}`, href, shows, open(label)));
  const room = `/room/${ids.roomId}`;
  // Has the same form as tab, so that clicked can take it as its open. The agent's chat comes
  // first, and the panel's tab is opened from there.
  const panelTab = (name: string) => async (page: Page) => {
    await openAgentChat(page);
    await openPanelTab(page, name);
    // The shell takes the focus when it opens.
    if (name === 'Terminal') await terminalShows(page, /[$#]/);
  };

  // The words are looked for only after reach has run. Where two views share them, as room-agent
  // and room-steps share "for the rest", they show that the data are in, and the rest awaited
  // afterwards gives the opened part time to appear.
  return [
    at('teams', '/dashboard?all=1', 'Refunds'),
    at('teams-grid', '/dashboard?all=1', 'Refunds', press('Grid')),
    at('new-session', '/create', 'Who can see it'),
    at('room-space', room, 'Two sellers were not paid', press(/^general/)),
    at('room-agent', room, 'for the rest', openAgentChat),
    at('room-steps', room, 'for the rest', async (page) => {
      // The line about the tools used is in the agent's chat, so that has to be open first. The
      // pattern leaves the number of tools free.
      await openAgentChat(page);
      await press(/Used \d+ tools/)(page);
    }),
    at('room-thread', room, 'Thread', async (page) => {
      // The channel has to be drawn completely before its first "Reply in thread" is pressed, or a
      // late change could replace that button.
      await press(/^general/)(page);
      await atRest(page);
      await press('Reply in thread')(page);
    }),
    at('room-dm', room, 'right after lunch', press(/^Designer/)),
    ...clicked(
      'room',
      room,
      { Git: 'retry.ts', Files: 'README.md', Terminal: 'Terminal 1', Artifacts: 'Notes on retries' },
      panelTab,
    ),
    at('room-split', `/room/${ids.splitRoomId}`, 'their tests pass'),
    at('room-empty', `/room/${ids.emptyRoomId}`, 'This session has no agents yet'),
    at('add-agent', `${room}/agents/new`, 'Nuvra app'),
    at('issues', '/issues', 'Retry failed payouts'),
    at('new-issue', '/issues/new', 'acme/payouts'),
    at('issue', `/issues/${ids.issueId}`, 'Failed payouts are tried again'),
    at('issue-draft', `/issues/${ids.draftIssueId}`, 'Half a cent'),
    ...clicked('pull', `/issues/${ids.issueId}/pr`, {
      Files: 'twice as long',
      Conversation: 'One question.',
      Checks: 'No checks reported',
    }),
    at('swarms', '/swarms', 'Why is the checkout slow'),
    at('new-swarm', '/swarms?compose=1', 'OpenCode'),
    ...clicked('swarm', `/swarms/${ids.swarmId}`, {
      Board: 'price lookup',
      Agents: '1 cycle',
      Tasks: 'Measure step 1',
      Hypotheses: 'Cause 1',
      Ledger: 'price lookup',
      Artifacts: 'runs/1.md',
      Memory: 'No swarm memory yet',
      Activity: 'price lookup',
    }),
    at('swarm-settings', `/swarms/${ids.swarmId}`, 'Budget (USD)', press('Swarm settings')),
    at('automations', '/automations', 'Morning triage'),
    at('new-automation', '/automations/new', 'OpenCode'),
    ...tabs('automation', `/automations/${ids.automationId}`, {
      overview: 'Go through the new issues',
      runs: 'Show steps',
      triggers: 'Start this automation',
      drafts: 'Create comment',
      approvals: 'PAY-3',
      activity: 'Owner started a run.',
    }),
    ...tabs('report', `/automations/${ids.reportId}`, {
      overview: 'Two fixes shipped',
      runs: 'week.txt',
      triggers: 'UTC',
    }),
    at('pulse', '/pulse', 'Payouts'),
    at('wall', `/wall?rooms=${ids.roomId},${ids.splitRoomId}`, 'their tests pass'),
    at('ardix', '/ask', 'Recent activity'),
    at('ardix-thread', `/ask?thread=${ids.threadId}`, '12 euros'),
    ...tabs('knowledge', '/knowledge', {
      overview: 'Where memory lives',
      memories: 'Pricing per seat',
      learned: 'Banks rest on Sundays',
      graph: 'click a node',
      mine: 'Short answers',
      activity: 'Pricing per seat',
      settings: 'Supermemory operations',
    }),
    at('skills', '/skills', 'Careful review'),
    ...clicked('skills', '/skills', { Mine: 'Careful review', 'Built-in': 'Review changes', Public: 'Public' }),
    at('new-skill', '/skills/new', 'Create skill'),
    ...clicked('skill', `/skills/${ids.skillId}`, { Overview: 'Reads a change twice', Contents: 'checklist.md' }),
    ...tabs('artifacts', '/artifacts', { docs: 'Payout runbook', files: 'Files live in a room' }),
    at('new-doc', '/artifacts/new', 'Create doc'),
    at('doc', `/docs/${ids.docId}`, 'When a payout fails'),
    at('doc-versions', `/docs/${ids.docId}`, 'Version history', press('Version history')),
    ...tabs('integrations', '/integrations', {
      marketplace: 'Linear',
      connected: 'Healthy',
      access: 'No requests.',
      policy: 'Blocked tools',
      audit: 'list_issues',
      notifications: 'No event notifications yet',
    }),
    at('new-rule', '/integrations?tab=notifications', 'Create rule', press('New rule')),
    ...tabs('settings', '/settings', {
      general: 'Transfer ownership',
      members: 'Tester',
      keys: "Uses this workspace's API key",
      github: '@owner',
      cloud: 'Not added yet',
      usage: 'Workspaces you own',
      automation: 'Save pickup',
      profile: 'Display name',
      notifications: 'Calls off',
    }),
    at('team-settings', `/org/${ids.orgId}/settings`, '@owner'),
    at('machines', '/machines', 'Build server'),
    at('notifications', '/notifications', 'Retry failed payouts'),
    at('profile', '/profile', 'owner@example.com'),
    at('preferences', '/preferences', 'Check now'),
    at('invite', '/invite/unknown', 'Try again'),
    at('team-invite', '/org-invite/unknown', 'Try again'),
    at('not-found', '/nowhere', 'Back to sessions'),
  ];
}

/** In the page: nothing loads, nothing is on its way in or out, and nothing has changed for a few frames. */
const AT_REST = `(async () => {
  const WAITING = '[aria-busy=true], .animate-wait, .animate-spin';
  const isMoving = (each) => each.playState === 'running' && each.effect.getComputedTiming().endTime !== Infinity;
  let calm = 0;
  const changes = new MutationObserver(() => (calm = 0));
  changes.observe(document.body, { subtree: true, childList: true });
  await document.fonts.ready;
  for (const end = Date.now() + ${WAIT_MS}; calm < 4; calm++) {
    await new Promise(requestAnimationFrame);
    const waiting = [...document.querySelectorAll(WAITING)].find((each) => each.checkVisibility());
    if (waiting || window.requestsUnderWay || document.getAnimations().some(isMoving)) calm = 0;
    if (Date.now() > end) throw new Error('The page does not come to rest: ' + waiting?.outerHTML);
  }
  changes.disconnect();
})()`;

/**
 * Resolves after four quiet frames in a row, and any added or removed element starts the count
 * again. Animations without an end don't count as movement, but a visible spinner does count as
 * waiting. Requests are seen only if installProbes ran before the page loaded, for otherwise
 * requestsUnderWay is undefined and holds nothing up. After WAIT_MS it rejects and names the
 * element still waited for, if there is one.
 */
export const atRest = (page: Page): Promise<unknown> => page.evaluate(AT_REST);

/** Loads the window anew at the screen, and waits until that has its data and is at rest. */
export async function openScreen(page: Page, screen: Screen): Promise<void> {
  // What an earlier screen has remembered would decide which panes and panels this one shows.
  await page.evaluate(`for (const key of Object.keys(localStorage)) {
    if (!/selectedWorkspace|theme|sidebar/i.test(key)) localStorage.removeItem(key);
  }`);
  // Comes after the clearing, so that the newly loaded page reads the cleared storage. The chosen
  // workspace, the theme and the sidebar are kept.
  await showPage(page, screen.href);
  await page.locator('main').waitFor();
  await settleScreen(page, screen);
}

/** The same for a tab that is at the screen's address already. */
export async function settleScreen(page: Page, { reach, shows }: Screen): Promise<void> {
  // The control that reach uses may appear or be replaced while the data load, so the page has to
  // be at rest before it too.
  if (reach) {
    await atRest(page);
    await reach(page);
  }
  // The same words may also stand in a hidden element earlier in the page, and without the filter
  // first() would pick that one and wait in vain. They can appear before the remaining data, hence
  // the second rest.
  await page.getByText(shows).filter({ visible: true }).first().waitFor();
  await atRest(page);
}
