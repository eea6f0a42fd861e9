// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Swarm, SwarmSnapshot } from '../../../common/swarms';
import { installDesktop } from '../../testing/desktop';
import { serve, serveLater } from '../../testing/played-server';
import { agent, hypothesis, post, snapshot, swarm, task } from './testing/swarm-records';

// Has to run before the screens are loaded, which is why they come through `await import` below:
// static imports would be evaluated ahead of this call.
installDesktop();
// Replaces apiJson alone and keeps the module's other exports real. The played server is imported
// inside the factory because vi.mock is hoisted above the imports of this file.
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));

const { broadcastScope } = await import('../../state/scope-handlers');
const { alert, open, press, settle, type, typed } = await import('../../testing/screen-tab');
const { SwarmDetailPage } = await import('./swarm-detail-page');
const { SwarmsPage } = await import('./swarms-page');

const GET = 'GET /swarms/s1';
const REPO = 'https://github.com/acme/payouts';
const DRAFT = 'Post to the board';

/**
 * Gives the texts in document order. textContent joins nested elements without spaces, hence
 * expected strings such as `researchP3criticTask t2`.
 */
const texts = (role: string, scope: Pick<typeof screen, 'queryAllByRole'> = screen) =>
  scope.queryAllByRole(role).map(({ textContent }) => textContent);
const isDisabled = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name }).disabled;
/**
 * A function, so that it finds the panel that is open at the moment of the call and not one from
 * an earlier tab.
 */
const panel = () => within(screen.getByRole('tabpanel'));

/**
 * The answer must be in place before the page opens, since opening already loads it. `loads`
 * therefore stands at 1 when a test takes over.
 */
async function openSwarm(fields: Partial<Swarm> = {}, lists: Partial<SwarmSnapshot> = {}) {
  const loads = serve(GET, snapshot(fields, lists));
  return { tab: await open(SwarmDetailPage, '/swarms/s1'), loads };
}

// Answers that the screens ask for in passing. A test that serves the same route again replaces
// the one from here.
beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  // jsdom has no scrollIntoView, and opening a tab from the banner calls it.
  Element.prototype.scrollIntoView = () => {};
  serve('GET /orgs', { orgs: [{ id: 'pers_1', isPersonal: true, name: 'Personal' }] });
  serve('GET /swarms', []);
  serve('GET /workspace/github/repos', { repositories: [{ url: REPO, fullName: 'acme/payouts' }] });
  serve('GET /agent-backends', { backends: [{ backend: 'codex', label: 'Codex', ready: true, models: [] }] });
  serve('GET /machines', { machines: [] });
});
// Unmounts while the fake clock is still in place, so that timers are cleared on the clock that
// set them.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

describe('the list', () => {
  test('tells a failed load from an empty list, groups by need and polls fast only while a swarm runs', async () => {
    serve('GET /swarms', new Error('Not now.'));
    await open(SwarmsPage, '/swarms');
    expect(alert()).toContain('Not now.');
    expect(screen.queryByText('No swarms')).toBeNull();

    const resting = [
      swarm({ id: 'a', status: 'paused', stopReason: 'budget' }),
      swarm({ id: 'b', status: 'paused', stopReason: 'needs_input' }),
      swarm({ id: 'c', status: 'failed' }),
      swarm({ id: 'd', status: 'awaiting_approval' }),
    ];
    // The fifth swarm is the running one. The group counts below, 2, 1, 1 and 1, add up to the
    // five of the summary line.
    serve('GET /swarms', [...resting, swarm({ runningAgents: 1 })]);
    await press('Try again');
    expect(texts('heading')).toEqual(['Swarms', 'Needs you 2', 'Running 1', 'Paused & drafts 1', 'Finished 1']);
    screen.getByText('5 swarms · 1 running · 1 agent active');

    // The next answer has no running swarm. It is fetched within 5 seconds, at the fast pace, and
    // then the slow pace holds: still one load after 24 seconds in all, and the second by 25.
    const loads = serve('GET /swarms', resting);
    await settle(5000);
    await settle(19_000);
    expect(loads).toHaveBeenCalledTimes(1);
    await settle(1000);
    expect(loads).toHaveBeenCalledTimes(2);
  });

  test('a new swarm needs a goal and a budget, is sent once and opens', async () => {
    const tab = await open(SwarmsPage, '/swarms?compose=1');
    const goal = 'x'.repeat(20);
    // The first goal has 21 characters but 19 once trimmed, one short of the 20 that pass below. A
    // budget of 0.5 is too low, 1.2.3 is no number, and $007 is read as 7, which the request
    // further down carries.
    for (const [text, budget, disabled] of [
      [` ${goal.slice(1)} `, '25', true],
      [goal, '0.5', true],
      [goal, '1.2.3', true],
      [goal, '$007', false],
    ] as const) {
      type('Goal', text);
      type('Budget (USD)', budget);
      expect(isDisabled('Launch swarm')).toBe(disabled);
    }
    await press('Research only (no repository)');
    await press('acme/payouts', 'menuitemradio');
    // Five presses bring the number down to 1, as the request shows.
    for (let count = 0; count < 5; count++) await press('Decrease Max workers');
    await press('Start immediately', 'checkbox');
    // A refusal has to leave the dialog filled in, because the same form is sent again below
    // without typing anything anew.
    serve('POST /swarms', new Error('No room for it.'));
    await press('Create draft');
    expect(alert()).toBe('No room for it.');

    // The answer is held back, so the second Ctrl+Enter falls while the first request is still
    // under way. One call to the handler shows that it was ignored.
    const { handler, answer } = serveLater('POST /swarms');
    for (const _ of [1, 2]) fireEvent.keyDown(screen.getByLabelText('Goal'), { key: 'Enter', ctrlKey: true });
    await answer(snapshot());
    expect(handler).toHaveBeenCalledTimes(1);
    expect(handler.mock.calls[0]![0]).toMatchObject({
      goal,
      title: undefined,
      repoUrl: REPO,
      startingRef: 'main',
      backend: 'codex',
      modelId: 'auto',
      machineId: null,
      budgetUsd: 7,
      maxWorkers: 1,
      maxRunning: 2,
      autoStart: false,
    });
    expect(tab.href).toBe('/swarms/s1');
  });

  test('a repository that was chosen once and isn’t listed now is never left out unseen', async () => {
    await open(SwarmsPage, '/swarms?compose=1');
    type('Goal', 'x'.repeat(20));
    await press('Research only (no repository)');
    await press('acme/payouts', 'menuitemradio');
    // Unmounts the page but not what was entered: the chosen repository and the goal are both back
    // when the page opens again. The goal isn't typed a second time, yet the launch is allowed in
    // the end.
    cleanup();
    serve('GET /workspace/github/repos', { repositories: [] });
    await open(SwarmsPage, '/swarms?compose=1');
    expect(isDisabled('Launch swarm')).toBe(true);
    screen.getByText('The chosen repository isn’t listed now. Choose again.');
    await press('acme/payouts');
    // Giving up the repository is an explicit choice here. Until it is made, the launch stays
    // blocked instead of going ahead without one.
    await press('Research only (no repository)', 'menuitemradio');
    expect(isDisabled('Launch swarm')).toBe(false);
  });

  test('a swarm opens also when its dialog was closed while it was being launched', async () => {
    serve('GET /swarms', [swarm({ id: 'earlier' })]);
    // The request stays open while the dialog is closed. Closing alone leaves the list in place,
    // and the late answer still leads to the new swarm.
    const create = serveLater('POST /swarms');
    const tab = await open(SwarmsPage, '/swarms?compose=1');
    type('Goal', 'x'.repeat(20));
    await press('Launch swarm');
    await press('Close');
    expect(tab.href).toBe('/swarms');
    await create.answer(snapshot());
    expect(tab.href).toBe('/swarms/s1');
  });
});

describe('the page of a swarm', () => {
  // Goes with a stopped swarm below: as long as an agent runs, the page keeps the fast pace though
  // the swarm itself has ended.
  const RUNNING = { agents: [agent('scout', 'researcher', 1, { status: 'running' })] };
  const REPORT = { artifacts: [{ id: 'f1', name: 'report.md', kind: 'report', size: 0, updatedAt: 1 }] };
  // Has spent more than its budget, so a raise reckoned from the budget of 1 alone could still lie
  // under the 3.2 spent. The offer is $5.00.
  const OVERSPENT: Partial<Swarm> = { status: 'paused', stopReason: 'budget', budgetUsd: 1, spentUsd: 3.2 };
  // Picks the action buttons out of all those on the page, so that tabs and settings don't count
  // in the comparison.
  const ACTIONS =
    /^(Start|Resume|Pause|Stop|Approve build|Raise to .*|Open the board|Choose another place|Read the report)$/;

  // The columns are the swarm's fields, the rest of the snapshot, the buttons in page order, a
  // part of the banner and the polls in a minute. A swarm at work makes 15 polls, one every 4
  // seconds; a waiting one makes 4, one every 15 seconds; an ended one without running agents
  // makes none. Without `canEdit` the buttons that change the swarm are gone, but the way to the
  // board stays.
  test.each<[Partial<Swarm>, Partial<SwarmSnapshot>, string, string, number]>([
    [{ status: 'draft' }, {}, 'Start, Stop', '', 4],
    [{ status: 'building' }, {}, 'Pause, Stop', '', 15],
    [{ status: 'awaiting_approval' }, {}, 'Pause, Stop, Approve build', '', 4],
    [{ status: 'awaiting_approval' }, { canEdit: false }, '', '', 4],
    [{ status: 'paused', stopReason: 'budget', budgetUsd: 67 }, {}, 'Resume, Stop, Raise to $101', 'The budget is', 4],
    [OVERSPENT, {}, 'Resume, Stop, Raise to $5.00', 'The budget is', 4],
    [{ status: 'paused', stopReason: 'budget' }, { canEdit: false }, '', 'The budget is', 4],
    [{ status: 'paused', stopReason: 'needs_input' }, { canEdit: false }, 'Open the board', 'needs direction', 4],
    [{ status: 'paused' }, {}, 'Resume, Stop', 'Paused.', 4],
    [{ status: 'paused', stopReason: 'needs_key' }, {}, 'Resume, Stop, Choose another place', "isn't set up", 4],
    [{ status: 'awaiting_approval', obstacle: 'Gone.' }, {}, 'Pause, Stop, Choose another place', 'Gone.', 4],
    [{ status: 'paused', obstacle: 'Gone.' }, {}, 'Stop, Choose another place', 'Gone.', 4],
    [{ isMachineAway: true, machineName: 'studio' }, {}, 'Pause, Stop, Choose another place', 'studio is offline', 15],
    [{ status: 'draft', obstacle: 'Gone.' }, { canEdit: false }, '', 'or an owner or admin', 4],
    [{ status: 'stopped', stopReason: 'deadline' }, RUNNING, '', 'Stopped at the deadline.', 15],
    [{ status: 'failed', stopReason: 'It broke.' }, {}, '', 'Ended: It broke.', 0],
    [{ status: 'done', stopReason: 'completed' }, REPORT, 'Read the report', 'Finished', 0],
  ])('%j: its buttons, banner and polls in a minute', async (fields, lists, buttons, banner, polls) => {
    const { loads } = await openSwarm(fields, lists);
    expect(
      texts('button')
        .filter((name) => ACTIONS.test(name))
        .join(', '),
    ).toBe(buttons);
    // An empty banner text means that no element with the role `status` may exist, not that one is
    // blank.
    expect(texts('status')).toEqual(banner ? [expect.stringContaining(banner)] : []);
    await settle(60_000);
    // The 1 is the load that opened the page.
    expect(loads).toHaveBeenCalledTimes(1 + polls);
  });

  test('an action’s error outlasts the polls, and no older poll undoes the next action', async () => {
    await openSwarm();
    serve('POST /swarms/s1/pause', new Error('Not now.'));
    await press('Pause');
    // Time for two polls, which both succeed. They must not clear the error, since it belongs to
    // the action and not to the load.
    await settle(8000);
    expect(alert()).toBe('Not now.');

    // This poll starts before the second Pause and is answered after it, with the swarm still
    // running. Were that answer taken, the Pause button would come back in place of Resume.
    const poll = serveLater(GET);
    await settle(4000);
    serve('POST /swarms/s1/pause', snapshot({ status: 'paused' }));
    await press('Pause');
    await poll.answer(snapshot());
    expect(screen.queryByRole('alert')).toBeNull();
    screen.getByRole('button', { name: 'Resume' });
  });

  test('a swarm that needs direction opens its board on the field for it', async () => {
    await openSwarm({ status: 'paused', stopReason: 'needs_input' });
    // Leaves the board first, so that its field isn't on the page when the button is pressed. The
    // focus can then land there only if the tab is rendered before the search for the field.
    await press(/^Tasks/, 'tab');
    await press('Open the board');
    expect(document.activeElement).toBe(screen.getByLabelText('Post to the board'));
  });

  test('a swarm whose machine is gone is taken to another place, where a refusal stands in the form', async () => {
    await openSwarm({ obstacle: 'The machine was removed.', machineId: 'm1', backend: 'codex', repoUrl: REPO });
    await press('Choose another place');
    serve('POST /swarms/s1/place', new Error('That machine was removed.'));
    // The form is sent as it opened and is refused. It must stay open with the error, because the
    // next steps change the same form.
    await press('Run here');
    expect(alert()).toBe('That machine was removed.');

    await press(/^Cloud/, 'radio');
    await press(/^Go on without acme\/payouts/, 'checkbox');
    const move = serve('POST /swarms/s1/place', snapshot({ status: 'researching' }));
    await press('Run here');
    // Cloud is sent as a null machine. Going on without the repository has a field of its own,
    // which follows from ticking the box.
    const place = { backend: 'codex', modelId: 'auto', machineId: null, dropsRepository: true };
    expect(move).toHaveBeenCalledWith(place);
    // A successful move closes the form, and both messages about the removed machine go with it:
    // the obstacle in the banner and the earlier refusal.
    expect(screen.queryByText('Run here')).toBeNull();
    expect(screen.queryByText(/machine was removed/)).toBeNull();
  });

  test('stop and delete ask first', async () => {
    const { tab } = await openSwarm();
    const stop = serve('POST /swarms/s1/stop', snapshot({ status: 'stopped' }));
    await press('Stop');
    await press('Cancel');
    expect(stop).not.toHaveBeenCalled();
    await press('Swarm settings');
    // A swarm that still runs offers no deletion in its settings. The button turns up once the
    // answer to Stop says `stopped`, with the settings still open.
    expect(screen.queryByText('Delete swarm')).toBeNull();
    await press('Stop');
    await press('Stop swarm');
    serve('DELETE /swarms/s1', undefined);
    await press('Delete swarm');
    await press('Delete');
    expect(tab.href).toBe('/swarms');
  });

  test('while a swarm waits, its page says what time is left and doesn’t count down', async () => {
    // The deadline lies far in the past by the clock, so a text reckoned from it would be wrong.
    // The 5 hours must come from `timeLeftMs`.
    await openSwarm({ status: 'awaiting_approval', deadlineAt: 1, timeLeftMs: 5 * 3_600_000 });
    await press('Swarm settings');
    screen.getByText('deadline in 5h, standing still');
    screen.getByPlaceholderText('in 5h');
  });

  test('settings that nobody touched follow the swarm, and so do those that were saved', async () => {
    await openSwarm({ status: 'paused', stopReason: 'budget' });
    await press('Swarm settings');
    // Typed but not yet saved when the banner raises the budget. The raise must neither send this
    // field nor reset it.
    type('Max workers', '2');
    const patch = serve('PATCH /swarms/s1', snapshot({ budgetUsd: 38 }));
    await press('Raise to $38.00');
    await press('Save');
    type('Budget (USD)', '$1,000');
    type('New deadline (hours from now)', '0h');
    await press('Save');
    // A request carries the fields that were changed and no others. The second has no budget,
    // because that untouched field followed the raise to 38. In the third, $1,000 is read as 1000
    // and 0h as 0, so a zero is sent and not taken for an empty field.
    expect(patch.mock.calls.flat()).toEqual([
      { budgetUsd: 38, editedFrom: { budgetUsd: expect.any(String) } },
      { maxWorkers: 2, editedFrom: { maxWorkers: expect.any(String) } },
      { budgetUsd: 1000, deadlineHours: 0, editedFrom: expect.any(Object) },
    ]);
    // After saving, the budget field counts as untouched again, so the next poll may replace its
    // text.
    serve(GET, snapshot({ budgetUsd: 1500 }));
    await settle(4000);
    expect(typed('Budget (USD)')).toBe('1500');
  });

  test('a new deadline doesn’t replace unseen the one that a colleague has set meanwhile', async () => {
    await openSwarm({ deadlineHours: 24 });
    await press('Swarm settings');
    type('New deadline (hours from now)', '2');
    // The colleague's 48 hours arrive with a poll while 2 is already typed. Save is blocked until
    // the user decides, so neither value is lost without notice.
    serve(GET, snapshot({ deadlineHours: 48 }));
    await settle(4000);
    expect(isDisabled('Save')).toBe(true);
    const patch = serve('PATCH /swarms/s1', snapshot({ deadlineHours: 2 }));
    await press('Keep mine');
    await press('Save');
    expect(patch).toHaveBeenCalledWith({ deadlineHours: 2, editedFrom: expect.any(Object) });
    // The field takes hours from now, so it is emptied after saving rather than showing the stored
    // value.
    expect(typed('New deadline (hours from now)')).toBe('');
  });

  // Uses a swarm that awaits approval, the state in which an unsent note holds the page just as a
  // post does. Once the field is emptied, the next change of workspace goes to the list.
  test.each([DRAFT, 'Note for the swarm'])('another workspace doesn’t send away the text in "%s"', async (field) => {
    const { tab } = await openSwarm({ status: 'awaiting_approval' });
    type(field, 'Look at the pool.');
    act(() => broadcastScope('team'));
    expect(tab.href).toBe('/swarms/s1');
    type(field, '');
    act(() => broadcastScope('personal'));
    expect(tab.href).toBe('/swarms');
  });

  test('a decision takes its note along, which stays when it fails', async () => {
    await openSwarm({ status: 'awaiting_approval' });
    type('Note for the swarm', 'Measure first.');
    // The failed approval must keep the note, because the rejection below sends the same words
    // without typing them again. The field is cleared when that succeeds.
    serve('POST /swarms/s1/approve', new Error('Not now.'));
    await press('Approve build');
    const reject = serve('POST /swarms/s1/reject', snapshot({ status: 'awaiting_approval' }));
    await press('Keep researching');
    expect(reject).toHaveBeenCalledWith({ note: 'Measure first.', editedFrom: { approvalNote: expect.any(String) } });
    expect(typed('Note for the swarm')).toBe('');
    type('Note for the swarm', 'And then cheaply.');
    // A colleague is faster.
    serve('GET /swarms/s1', snapshot({ status: 'building' }));
    // A waiting swarm is polled every 15 seconds, so 20 are enough to learn that it is building.
    // The field for the note is gone by then, and its text is shown apart to be copied.
    await settle(20_000);
    expect(screen.getByRole('region', { name: 'What you wrote' }).textContent).toContain('And then cheaply.');
  });
});

describe('the tabs', () => {
  test('the board shows the newest post first, by channel, and folds long ones', async () => {
    // The bodies of 900 and 901 characters stand on both sides of the limit for folding, so a
    // single Show more is expected. `gone` is no agent of this swarm and is left out of the
    // mentions, while `lead` is shown.
    const posts = [
      post('p1', { channel: 'task:t1', mentions: ['gone', 'lead'], bodyMd: 'x'.repeat(900) }),
      post('p2', { channel: 'other', authorRole: 'human', authorLabel: 'Owner', bodyMd: 'x'.repeat(901) }),
      post('p3', { createdAt: 2 }),
    ];
    await openSwarm({}, { posts, agents: [agent('lead', 'orchestrator')] });
    // Cuts the text before the age, which depends on the clock, and so drops the body behind it
    // too.
    const heads = () => texts('article').map((text) => text.split(/\d+d ago/)[0]);
    expect(heads()).toEqual([
      'Researcher@scoutfindingin#findings',
      'Researcher@scoutfindingin#task:t1→ @lead',
      'HumanOwnerfindingin#other',
    ]);
    expect(panel().getAllByText('Show more')).toHaveLength(1);
    await press('Task threads 1');
    expect(heads()).toEqual([expect.stringContaining('#task:t1')]);
  });

  test('a post takes only what was sent out of the field', async () => {
    const { loads } = await openSwarm();
    type(DRAFT, ' Use the pool. ');
    type('Channel', 'questions');
    const { handler, answer } = serveLater('POST /swarms/s1/directives');
    await press('Post');
    // The field changes while the request is open. What was sent is taken off its front, which
    // leaves `And then` without the space before it.
    type(DRAFT, ' Use the pool. And then');
    await answer({});
    expect(handler).toHaveBeenCalledWith({ body: 'Use the pool.', channel: 'questions' });
    expect(typed(DRAFT)).toBe('And then');
    // No time is advanced here, so the second load comes from the post itself and not from a poll.
    expect(loads).toHaveBeenCalledTimes(2);
  });

  test('a drawer shows the newest cycle first and follows its agent only while that runs', async () => {
    // Every message has the same time, so the order can't come from that. Cycles run from 3 down
    // to 1, and within cycle 2 the calls keep the order in which they came, 0 before 3.
    const messages = [2, 1, 3, 2].map((cycle, n) => ({
      id: `m${n}`,
      cycle,
      ts: 1,
      role: 'tool',
      content: `call ${n}`,
    }));
    const loads = serve('GET /swarms/s1/agents/scout/messages', { messages });
    await openSwarm({}, { agents: [agent('scout', 'researcher', 1, { status: 'running' })] });
    await press('Agents1', 'tab');
    await press(/@scout/);
    expect(
      screen
        .getByRole('dialog')
        .textContent.match(/(Cycle|call) \d/g)!
        .join(),
    ).toBe('Cycle 3,call 2,Cycle 2,call 0,call 3,Cycle 1,call 1');
    await settle(4000);
    expect(loads).toHaveBeenCalledTimes(2);
    serve(GET, snapshot({}, { agents: [agent('scout', 'researcher')] }));
    await settle(4000);
    // The drawer may ask once more before the page learns that the agent is idle. The count is
    // therefore taken now and not fixed beforehand, and it must stand still from here on.
    const whenIdle = loads.mock.calls.length;
    expect(whenIdle).toBeGreaterThan(2);
    await settle(20_000);
    expect(loads).toHaveBeenCalledTimes(whenIdle);
  });

  test('tasks stand in their columns, and hypotheses by rating with the rejected ones last', async () => {
    // t2 waits for t1, which is done, so it is free to start. t3 also waits for `lost`, which is
    // not among the tasks, and an unknown blocker still blocks. t1 is done, so its own unknown
    // blocker no longer matters.
    const tasks = [
      task('t1', { status: 'done', blockedBy: ['lost'], ownerAgentId: 'scout' }),
      task('t2', { blockedBy: ['t1'], roleHint: 'critic' }),
      task('t3', { blockedBy: ['t1', 'lost'] }),
    ];
    const hypotheses = [
      hypothesis('h1', { elo: 1300, status: 'rejected', critiques: 1 }),
      hypothesis('h2'),
      hypothesis('h3', { elo: 1215.5, wins: 1, matches: 1 }),
    ];
    await openSwarm({}, { tasks, hypotheses, agents: [agent('scout', 'researcher')] });
    await press('Tasks3', 'tab');
    expect(texts('button', panel())).toEqual([
      'researchP3criticTask t2',
      'researchP3blockedTask t3',
      'researchP3@scoutTask t1',
    ]);
    // The tab counts 2 of the three hypotheses, leaving out the rejected one, which is still
    // listed.
    await press('Hypotheses2', 'tab');
    // Rejected h1 comes last despite the highest rating, 1300. The rating 1215.5 is shown rounded,
    // as 1216.
    expect(texts('button', panel())).toEqual([
      '1Hypothesis h3@scout · 0 critiques · 1/1 wins1216',
      '2Hypothesis h2@scout · 0 critiques · 0/0 wins1200',
      '3Hypothesis h1@scout · 1 critique · 0/0 wins · rejected1300',
    ]);
  });

  test('the report comes first and opens as Markdown, other files as they are', async () => {
    // The report is second in the answer and also the older file, so its first place in the list
    // must come from its kind. 1536 bytes read 1.5 KB.
    const artifacts = [
      { id: 'f1', name: 'data/rows.csv', kind: 'data', size: 1536, updatedAt: 2 },
      { id: 'f2', name: 'REPORT', kind: 'report', size: 0, updatedAt: 1 },
    ];
    // Both files have the same content. In the report `# Answer` becomes a heading, while the data
    // file shows it with its number sign.
    for (const file of artifacts) serve(`GET /swarms/s1/artifacts/${file.id}`, { ...file, content: '# Answer' });
    await openSwarm({ status: 'done', stopReason: 'completed' }, { artifacts });
    await press('Read the report');
    expect(texts('listitem', panel())).toEqual([expect.stringMatching(/^REPORT/), expect.stringContaining('1.5 KB')]);
    await press(/^REPORT/);
    screen.getByRole('heading', { name: 'Answer' });
    // Closes the report before the next file is opened.
    fireEvent.keyDown(window, { key: 'Escape' });
    await press(/^data\/rows/);
    screen.getByText('# Answer');
  });
});
