// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { automation, run, snapshot, trigger } from '../../testing/automation-records';
import { installDesktop } from '../../testing/desktop';
import { serve, serveLater } from '../../testing/played-server';

installDesktop();
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));
vi.mock('../../lib/read-file', () => ({ readAsDataUrl: async () => 'data:,' }));
vi.mock('../../room/prompt/rich-text-field', () => import('../../testing/plain-text-field'));

const { readSelectedWorkspace } = await import('../../api/workspace-scope');
const { Toasts } = await import('../../kit/toast');
const { clearOrgs, setOrgs } = await import('../../state/orgs-store');
const { broadcastScope } = await import('../../state/scope-handlers');
const { alert, open, press, settle, type, typed } = await import('../../testing/screen-tab');
const { AutomationCreateScreen } = await import('./automation-create-screen');
const { AutomationDetailScreen } = await import('./automation-detail-screen');
const { AutomationsScreen } = await import('./automations-screen');

const ORGS = [{ id: 'pers_1', isPersonal: true }, { id: 'team' }] as never[];
const APPROVAL = { id: 'p1', runId: 'r1', toolName: 'delete_issue', detail: '', createdAt: 1 };

const shows = (text: string | RegExp) => screen.queryAllByText(text).length > 0;
const isDisabled = (name: string) => screen.getByRole('button', { name }).matches(':disabled');
const drop = async (label: string, count: number) => {
  const files = Array.from({ length: count }, () => new File(['x'], 'a.txt', { type: 'text/plain' }));
  fireEvent.drop(screen.getByLabelText(label), { dataTransfer: { types: ['Files'], files } });
  await settle();
};
const attachment = (id: number) => ({ attachment: { id: `f${id}`, name: 'a.txt', mime: 'text/plain', url: '/f' } });
const choose = async (label: string, value: string) => {
  fireEvent.change(screen.getByRole('combobox', { name: label }), { target: { value } });
  await settle();
};

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  setOrgs(ORGS);
  serve('GET /orgs', { orgs: ORGS });
  const codex = { backend: 'codex', label: 'Codex', ready: true, defaultModel: 'auto', models: [] };
  serve('GET /agent-backends', { backends: [{ ...codex, backend: 'cursor', label: 'Cursor', ready: false }, codex] });
  serve('GET /machines', { machines: [] });
  serve('GET /automations/run-targets', {
    rooms: [{ id: 'room', name: 'Payouts', agents: [{ id: 'seat', label: 'Bolt' }] }],
  });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

describe('the list', () => {
  const item = (id: string, enabled: boolean, more = {}) => ({
    ...snapshot({ id, name: id, enabled }),
    openDrafts: 0,
    ...more,
  });

  test('groups by need, polls faster while a run is live, and stays with its workspace', async () => {
    const automations = [
      item('Idle', false),
      item('Busy', true, { runs: [run({ status: 'running' })] }),
      item('Held', false, { approvals: [APPROVAL] }),
    ];
    const loads = serve('GET /automations', { automations });
    const tab = await open(AutomationsScreen, '/automations');
    expect(document.body.textContent).toMatch(
      /3 automations · 1 running · 1 waiting for you.*Needs you 11 waitingHeld.*Active 1Busy.*Paused 1PausedIdle/,
    );
    await settle(4000);
    expect(loads).toHaveBeenCalledTimes(2);
    act(() => tab.setActive(false));
    await settle(60_000);
    expect(loads).toHaveBeenCalledTimes(2);

    serve('GET /automations', new Error('Not now.'));
    act(() => broadcastScope('team'));
    await settle();
    expect([alert(), shows('Busy'), shows('No automations')]).toEqual(['Not now.Try again', false, false]);
  });

  test('says what still starts an automation', async () => {
    const weekly = trigger({ kind: 'schedule', scheduleRrule: 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0' });
    const automations = [
      item('Next', true, { triggers: [{ ...weekly, nextRunAt: 1 }] }),
      item('Over', true, { triggers: [{ ...weekly, nextRunAt: null }] }),
      item('Off', true, { triggers: [{ ...weekly, enabled: false, nextRunAt: null }] }),
      item('Paused', false, { triggers: [{ ...weekly, nextRunAt: null }] }),
    ];
    serve('GET /automations', { automations });
    await open(AutomationsScreen, '/automations');
    const starts = screen
      .getAllByRole('link')
      .flatMap((row) => /Weekly on Fri at 16:00( · ended)?|Switched off/.exec(row.textContent)?.[0] ?? []);
    const title = 'Weekly on Fri at 16:00';
    expect(starts).toEqual([title, `${title} · ended`, 'Switched off', title]);
  });

  test('?compose=1 leads to the form of its workspace', async () => {
    serve('GET /automations', { automations: [] });
    expect((await open(AutomationsScreen, '/automations?compose=1&org=team')).href).toBe('/automations/new?org=team');
  });
});

describe('the form of a new one', () => {
  const PROMPT = 'What should it do?';
  const openForm = () => open(AutomationCreateScreen, '/automations/new');

  test('keeps what was typed before the workspace was known, and after a refusal', async () => {
    clearOrgs();
    const tab = await openForm();
    fireEvent.keyDown(screen.getByLabelText(PROMPT), { key: 'Enter', ctrlKey: true });
    await settle();
    expect(alert()).toBe('Describe what the automation should do.');
    type(PROMPT, ' Triage. ');
    act(() => setOrgs(ORGS));
    await press('Limits and tool access');
    type('Only these tools', ' gmail, ,linear ');
    type('Max runs per day', '');
    type('Timezone', 'Mars');
    serve('POST /automations', new Error('That time zone is unknown.'));
    await press('Create automation');
    expect(alert()).toBe('That time zone is unknown.');

    const create = serve('POST /automations', snapshot());
    await press('Create automation');
    const rrule = 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0';
    expect(create.mock.calls[0]![0]).toEqual({
      orgId: 'pers_1',
      prompt: 'Triage.',
      mode: 'approval',
      backend: 'codex',
      modelId: 'auto',
      machineId: null,
      toolScopes: ['gmail', 'linear'],
      policy: { maxRunsPerDay: 1, maxRunMinutes: 30 },
      triggers: [{ kind: 'schedule', enabled: true, rrule, timezone: 'Mars', misfirePolicy: 'skip' }],
      actions: [],
      timezone: expect.any(String),
    });
    expect(tab.href).toBe('/automations/a1');
  });

  test('says which load failed, in place of an empty list', async () => {
    serve('GET /automations/run-targets', new Error('No rooms now.'));
    serve('GET /integrations/pers_1/connections', new Error('No connections now.'));
    serve('GET /orgs/pers_1/members', new Error('No members now.'));
    await openForm();
    await press(/An agent in a room/, 'radio');
    await press(/When something happens/, 'radio');
    await press('Notify people');
    await choose('Who', 'selected');
    expect(screen.getAllByRole('alert').map(({ textContent }) => textContent?.split('.')[0])).toEqual([
      'No connections now',
      'No rooms now',
      'No members now',
    ]);
    expect(shows(/Connect an integration first|No rooms with agents|No workspace members/)).toBe(false);
  });

  test('an event fills settings and completions, and a late suggestion finds the action that asked', async () => {
    serve('GET /integrations/pers_1/connections', { org: [], personal: [{ id: 'c', provider: 'github', label: '' }] });
    const config = { properties: { repo: { type: 'string' } }, required: ['repo'] };
    serve('GET /integrations/pers_1/connections/c/trigger-types', {
      types: [{ slug: 'PR', name: 'Pull request', config, payload: { title: 'Fix', number: 7 } }],
    });
    serve('GET /rooms/room/spaces', { spaces: [{ id: 'general', name: 'general' }] });
    await openForm();
    type(PROMPT, 'Review it.');
    await press(/An agent in a room/, 'radio');
    await press(/When something happens/, 'radio');
    await choose('Event', 'PR');
    await press('Filters and advanced settings');
    type('Event settings (JSON)', '[');
    expect(alert()).toBe('Must be a JSON object');
    type('repo', 'payouts');
    expect(JSON.parse(typed('Event settings (JSON)'))).toEqual({ repo: 'payouts' });

    await press('Post in Space as Ardix');
    await press('Notify people');
    const card = (name: string) => within(screen.getByRole('region', { name }));
    const suggestion = serveLater('POST /automations/event-notifications/suggest-template');
    await press('Generate with AI', 'button', card('Notify people'));
    await press('Remove action', 'button', card('Post in the room Space'));
    type('Link (optional)', '/pr/{{ event.NU');
    await press(/^number/, 'option');
    type('Message', 'Typed meanwhile');
    await suggestion.answer({ title: 'New: {{event.title}}', body: 'Look' });

    const create = serve('POST /automations', snapshot());
    await press('Create automation');
    expect(create.mock.calls[0]![0]).toMatchObject({
      roomId: 'room',
      roomAgentId: 'seat',
      triggers: [{ connectionId: 'c', triggerSlug: 'PR', triggerConfig: { repo: 'payouts' } }],
      actions: [
        { type: 'notify', title: 'New: {{event.title}}', body: 'Typed meanwhile', href: '/pr/{{ event.number}}' },
      ],
    });
  });

  test('no other session takes the place of the chosen one that is gone', async () => {
    const rooms = ['room', 'second'].map((id) => ({ id, name: id, agents: [{ id: `seat-${id}`, label: 'Bolt' }] }));
    serve('GET /automations/run-targets', { rooms });
    await openForm();
    type(PROMPT, 'Review it.');
    await press(/An agent in a room/, 'radio');
    await choose('Room', 'second');
    cleanup();
    serve('GET /automations/run-targets', { rooms: rooms.slice(0, 1) });
    await openForm();
    const create = serve('POST /automations', snapshot());
    await press('Create automation');
    expect([alert(), create.mock.calls]).toEqual(['Choose the room and the agent that should run it.', []]);
  });

  test('an agent stays chosen when another session has become the latest', async () => {
    const agents = ['bolt', 'dash'].map((id) => ({ id, label: id }));
    const room = { id: 'first', name: 'first', agents };
    serve('GET /automations/run-targets', { rooms: [room] });
    await openForm();
    type(PROMPT, 'Review it.');
    await press(/An agent in a room/, 'radio');
    await choose('Agent', 'dash');
    cleanup();
    serve('GET /automations/run-targets', { rooms: [{ ...room, id: 'later', agents: [] }, room] });
    await openForm();
    const create = serve('POST /automations', snapshot());
    await press('Create automation');
    expect(create.mock.calls[0]![0]).toMatchObject({ roomId: 'first', roomAgentId: 'dash' });
  });

  test('uploads keep what is typed meanwhile, and stop at six files also across batches', async () => {
    await openForm();
    const first = serveLater('POST /automations/uploads');
    await drop(PROMPT, 1);
    await drop(PROMPT, 6);
    type(PROMPT, 'Typed meanwhile.');
    let uploads = 0;
    serve('POST /automations/uploads', null).mockImplementation(async () => attachment(++uploads));
    await first.answer(attachment(0));
    await settle();
    expect(typed(PROMPT)).toMatch(/^Typed meanwhile\.(\n\nAttached file "a\.txt" \(id f\d, text\/plain\)\.){6}$/);
    expect([uploads, alert()]).toEqual([5, 'You can attach up to 6 files.']);
  });
});

describe('an automation’s page', () => {
  const GET = 'GET /automations/a1';
  const PATCH = 'PATCH /automations/a1';
  const PROMPT = 'What should the agent do?';
  const openPage = (answer: object, search = '') => {
    serve(GET, answer);
    return open(AutomationDetailScreen, `/automations/a1${search}`);
  };

  test('edited fields outlast another person’s change and a look at another tab; the others follow', async () => {
    await openPage(snapshot({ orgId: 'team' }));
    expect([readSelectedWorkspace(), isDisabled('Save changes')]).toEqual(['team', true]);
    type(PROMPT, 'Mine.');
    serve(GET, snapshot({ name: 'Renamed', prompt: 'Theirs.', updatedAt: 2 }));
    await settle(5000);
    await press('Activity', 'tab');
    await press('Overview', 'tab');
    expect([typed('Name'), typed(PROMPT)]).toEqual(['Renamed', 'Mine.']);

    expect(isDisabled('Save changes')).toBe(true);
    await press('Keep mine');
    const save = serveLater(PATCH);
    await press('Save changes');
    type('Tool scopes', 'linear');
    await save.answer(snapshot({ name: 'Renamed', prompt: 'Mine.' }));
    expect(save.handler.mock.calls[0]![0]).toEqual({
      prompt: 'Mine.',
      timezone: expect.any(String),
      editedFrom: { prompt: expect.any(String) },
    });
    serve(GET, snapshot({ prompt: 'Theirs again.' }));
    await settle(5000);
    expect([typed(PROMPT), typed('Tool scopes')]).toEqual(['Theirs again.', 'linear']);
  });

  test('“Run now” saves what is on screen, and says so where changes lie unseen on another tab', async () => {
    await openPage(snapshot());
    type(PROMPT, 'New text.');
    const save = serve(PATCH, snapshot({ prompt: 'New text.' }));
    const run = serve('POST /automations/a1/run', snapshot({ prompt: 'New text.' }));
    await press('Run now');
    expect(save.mock.calls[0]![0]).toMatchObject({ prompt: 'New text.' });
    expect(run).toHaveBeenCalledOnce();

    await press('Overview', 'tab');
    type(PROMPT, 'Half a tho');
    await press('Activity', 'tab');
    render(<Toasts />);
    await press('Run now');
    expect([save.mock.calls.length, run.mock.calls.length]).toEqual([1, 2]);
    screen.getByText(/saved settings.*under Overview/);
  });

  test('an upload that ends after a look at another tab keeps what was typed since', async () => {
    await openPage(snapshot());
    const upload = serveLater('POST /automations/uploads');
    await drop(PROMPT, 1);
    await press('Activity', 'tab');
    await press('Overview', 'tab');
    type(PROMPT, 'Typed since.');
    await upload.answer(attachment(0));
    expect(typed(PROMPT)).toMatch(/^Typed since\.\n\nAttached file "a\.txt"/);
  });

  test('older activity comes when somebody asks for it, below what is new', async () => {
    const entry = (id: number) => ({ id: `${id}`, kind: 'updated', message: `Change ${id}.`, createdAt: id });
    const newest = Array.from({ length: 50 }, (_, index) => entry(60 - index));
    await openPage({ ...snapshot(), events: newest });
    serve('GET /automations/a1/activity', { events: [...newest.slice(1), entry(3)] });
    await press('Activity', 'tab');
    expect(shows('Change 3.')).toBe(false);
    await press('Show older');
    expect(shows('Change 3.') && shows('Change 60.')).toBe(true);
    expect(screen.queryByRole('button', { name: 'Show older' })).toBeNull();
  });

  test('a poll that was asked before a change doesn’t undo it', async () => {
    await openPage(snapshot());
    const poll = serveLater(GET);
    await settle(5000);
    serve(PATCH, { ...snapshot(), automation: automation({ enabled: false }) });
    await press('Pause');
    await poll.answer(snapshot());
    expect([isDisabled('Run now'), isDisabled('Resume')]).toEqual([true, false]);
  });

  test('a link opens its run, which is polled while live and once more at its end', async () => {
    const live = run({ status: 'running', finishedAt: null });
    const transcript = [
      { kind: 'tool_start', callId: 'a', name: 'Bash', detail: 'ls' },
      { kind: 'assistant', text: 'All answered.' },
    ];
    const detail = { ...live, transcript, drafts: [], artifacts: [] };
    const loads = serve('GET /automations/runs/r1', detail);
    await openPage(snapshot({}, { runs: [run({ id: 'r2' }), live] }), '?tab=runs&run=r1');
    await settle(2500);
    expect(loads).toHaveBeenCalledTimes(2);

    serve(GET, snapshot({}, { runs: [run({ id: 'r2' }), run()] }));
    const last = serve('GET /automations/runs/r1', { ...detail, outputText: 'All answered.' });
    await settle(2500);
    last.mockClear();
    await settle(20_000);
    await press('Show steps · 1 tool call');
    expect([screen.getAllByText('All answered.').length, last.mock.calls.length]).toEqual([1, 0]);
  });

  test('a finished run says what its files wait for, and shows them once they are there', async () => {
    const told = run({ summary: 'All tidy.', absence: 'The laptop is offline.' });
    const detail = { ...told, outputText: 'All tidy.', transcript: [], drafts: [] };
    serve('GET /automations/runs/r1', { ...detail, artifacts: [] });
    await openPage(snapshot({}, { runs: [told] }), '?tab=runs');
    await settle();
    expect([shows('All tidy.'), shows('The laptop is offline.'), shows('Working…')]).toEqual([true, true, false]);
    const file = { id: 'f1', name: 'log.md', mime: 'text/markdown', size: 5, url: '/f1' };
    serve('GET /automations/runs/r1', { ...detail, artifacts: [file] });
    serve(GET, snapshot({}, { runs: [run({ summary: 'All tidy.' })] }));
    await settle(5000);
    expect([shows('log.md'), shows('The laptop is offline.')]).toEqual([true, false]);
  });

  test('a run that waits for a person doesn’t say that it works', async () => {
    const waiting = run({ status: 'awaiting_approval', finishedAt: null });
    serve('GET /automations/runs/r1', { ...waiting, transcript: [], drafts: [], artifacts: [] });
    await openPage(snapshot({}, { runs: [waiting] }), '?tab=runs&run=r1');
    await settle();
    expect([shows('Needs approval'), shows('Working…')]).toEqual([true, false]);
  });

  test('a link opens a run that is no longer among the newest', async () => {
    serve('GET /automations/runs/r1', { ...run(), outputText: 'Long ago.', transcript: [], drafts: [], artifacts: [] });
    await openPage(snapshot({}, { runs: [run({ id: 'r2' })] }), '?tab=runs&run=r1');
    await settle();
    expect(shows('Long ago.')).toBe(true);
  });

  test('the link to a run’s conversation opens the room on its agent', async () => {
    const transcript = [{ kind: 'room_turn', roomId: 'room', agentId: 'seat', text: 'Go.' }];
    serve('GET /automations/runs/r1', { ...run(), transcript, drafts: [], artifacts: [] });
    const tab = await openPage(snapshot({}, { runs: [run()] }), '?tab=runs');
    await settle();
    fireEvent.click(screen.getByRole('link', { name: 'View the conversation in the room' }));
    expect(tab.href).toBe('/room/room?agent=seat');
  });

  test('a trigger is edited without its kind, and a refusal keeps the dialog', async () => {
    const daily = trigger({ kind: 'schedule', scheduleRrule: 'FREQ=DAILY', scheduleTimezone: 'UTC' });
    await openPage(snapshot({}, { triggers: [daily] }), '?tab=triggers');
    await press('Edit');
    type('RRULE', 'FREQ=NEVER');
    const save = serve(`${PATCH}/triggers/t1`, new Error('That is no rule.'));
    await press('Save trigger');
    expect([alert(), typed('RRULE')]).toEqual(['That is no rule.', 'FREQ=NEVER']);
    expect(save.mock.calls[0]![0]).toEqual({ rrule: 'FREQ=NEVER', editedFrom: { scheduleRrule: expect.any(String) } });
  });

  test('who may not manage it can change and decide nothing', async () => {
    await openPage(snapshot({}, { canManage: false, approvals: [APPROVAL] }));
    expect(
      ['Run now', 'Pause', 'Delete automation', 'Add file', 'Save changes'].filter((name) => !isDisabled(name)),
    ).toEqual([]);
    await press('1 approval waiting');
    expect([shows('No arguments recorded.'), shows('Approve')]).toEqual([true, false]);
  });

  test('where it runs on somebody else’s machine, nobody reads that it runs nowhere', async () => {
    for (const [executorMachineId, isSaid] of [
      ['theirs', true],
      [null, false],
    ] as const) {
      await openPage(snapshot({ executorMachineId }));
      expect([shows(/chosen machine isn’t in this list/), shows(/No machines yet/)]).toEqual([isSaid, !isSaid]);
      cleanup();
    }
  });
});
