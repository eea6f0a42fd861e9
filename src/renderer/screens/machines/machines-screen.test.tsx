// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Machine } from '../../../common/workspaces';
import { installDesktop } from '../../testing/desktop';
import { testMachine } from '../../testing/machine';
import { NEW_SETUP, type SetupForm, setupRequest } from './add/setup-form';

// Runs before the dynamic imports below, so the screen's modules load with the desktop already
// installed. Static imports of them would be hoisted above this call.
installDesktop();
/** What the server answers, by method and path without the query. */
const answers = vi.hoisted(() => new Map<string, (body: never) => unknown>());
// Vitest lifts vi.mock above the imports, hence the values used in the factories come from
// vi.hoisted. Apart from apiJson the request module stays real.
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  // The query is cut off, so “/machines?x=1” is answered under “GET /machines”. A request without
  // an answer calls undefined inside the async function and so ends as a rejected promise, like a
  // failed request.
  apiJson: async (address: string, { method = 'GET', body }: { method?: string; body: never }) =>
    answers.get(`${method} ${address.split('?')[0]}`)!(body),
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));
/**
 * Tests replace the status on this object, and the mock reads it at each call, so a change shows
 * from the next render on.
 */
const worker = vi.hoisted(() => ({ status: {} }));
vi.mock('../../state/worker-status', () => ({ useWorkerStatus: () => worker.status, WORKER_OFF: {} }));
// The scope matches the orgId of the machine set up below, so the screen shows its team section.
vi.mock('../../state/use-workspace-scope', () => ({ useWorkspaceScope: () => ({ scope: 'a' }) }));
vi.mock('../../widgets/page/dashboard-shell', () => ({
  DashboardShell: (props: { children: never }) => props.children,
}));

const { LayerHost } = await import('../../kit/use-confirm');
const { useMachines } = await import('../../widgets/machines/use-machines');
const { MachinesScreen } = await import('./machines-screen');

/**
 * A second reader of the machine list next to the screen, to prove that changes made on the screen
 * get to others as well.
 */
const Picker = () => <output data-testid="picker">{useMachines(1000).machines?.map(({ name }) => name)}</output>;
/**
 * Gives a function, so the rejected promise is made when a request asks for it and not while the
 * answer is being set.
 */
const refuse = (sentence: string) => () => Promise.reject(new Error(sentence));
/**
 * Even 0 ms is of use: the async advance lets settled promises run on, and act applies the state
 * updates they cause.
 */
const wait = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
/**
 * Takes the last match in the document, so a button in a drawer or dialog drawn after the page
 * wins over one of the same name on the page.
 */
async function press(name: string | RegExp, role = 'button') {
  fireEvent.click(screen.getAllByRole(role, { name }).at(-1)!);
  await wait();
}

let machines: Machine[];
/**
 * Reads machines when the request comes, so a test that assigns a new list changes the next poll
 * without calling this again.
 */
const list = () => answers.set('GET /machines', () => ({ machines, tokens: [], canAddTeam: true }));
async function open() {
  render(
    <>
      <MachinesScreen />
      <Picker />
    </>,
    { wrapper: LayerHost },
  );
  await wait(1000);
}

beforeEach(() => {
  vi.useFakeTimers();
  machines = [testMachine('vm', { kind: 'team', orgId: 'a', headless: true })];
  list();
  answers.set('GET /machines/vm/runs', () => ({ runs: [] }));
});
// Unmounting comes first, while the fake timers are still in place, so timers started under them
// are cleared there too.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('a computer that was sent away is told why, and one that only lost its connection isn’t', async () => {
  // With a workerId the error isn't shown and the machine keeps its badge; the second status lacks
  // one, so the message reaches the banner.
  worker.status = { state: 'error', message: 'websocket error', workerId: 'vm' };
  await open();
  expect(screen.getAllByText('This computer')).toHaveLength(1);
  expect(screen.queryByText(/websocket/)).toBeNull();
  cleanup();
  worker.status = { state: 'error', message: 'Another one has its name.' };
  await open();
  screen.getByText('Agents can’t run on this computer. Another one has its name.');
  expect(screen.queryByText('This computer')).toBeNull();
  // The object is shared by the tests here and beforeEach doesn't reset it.
  worker.status = {};
});

test('a refused rename keeps the text; a rename and a removal reach the pickers at once', async () => {
  await open();
  answers.set('PATCH /machines/vm', refuse('Not that name.'));
  await press('Rename machine');
  // The outer spaces are there to be trimmed: the picker later shows “big vm”.
  type('Machine name', ' big vm ');
  // A space typed into the name must not count as a press on the card and open the drawer, which
  // the missing dialog proves.
  fireEvent.keyDown(screen.getByLabelText('Machine name'), { key: ' ' });
  await press('Save name');
  expect(screen.getByRole('alert').textContent).toBe('Not that name.');
  expect(screen.queryByRole('dialog')).toBeNull();

  // Echoes the patch over the machine. Nothing is typed again before saving, so this passes only
  // if the refused text was kept.
  answers.set('PATCH /machines/vm', (patch: object) => ({ machine: { ...machines[0], ...patch } }));
  await press('Save name');
  expect(screen.getByTestId('picker').textContent).toBe('big vm');

  answers.set('DELETE /machines/vm', () => null);
  // Matches the card's button, whose label starts with the machine's name.
  await press(/^big vm/);
  await press('Revoke');
  await press('Revoke');
  expect([screen.getByTestId('picker').textContent, screen.queryByText('big vm')]).toEqual(['', null]);
});

test('no failed load looks like an answer', async () => {
  await open();
  answers.set('GET /machines', refuse('No machines now.'));
  answers.set('GET /machines/vm/runs', refuse('No runs now.'));
  answers.set('GET /orgs/a/members', refuse('No people now.'));
  // Long enough for a poll to fail. The list loaded before has to stay, or there would be no card
  // to open next.
  await wait(5000);
  await press(/^vm/);
  await press(/Selected people/, 'radio');
  for (const sentence of ['No machines now.', 'No runs now.', 'No people now.']) screen.getByText(sentence);
  expect(screen.queryByText(/Nothing running|No members yet/)).toBeNull();
});

test('the settings follow the server but for what is edited, and a refusal keeps the draft', async () => {
  await open();
  await press(/^vm/);
  // Makes a new object rather than changing the old one, then waits for a poll to fetch it.
  const serverSets = (maxConcurrent: number) => {
    machines = [{ ...machines[0]!, maxConcurrent }];
    return wait(5000);
  };
  await serverSets(1);
  screen.getByText('1 agent');
  type('Folder to allow', ' code ');
  await press('Add');
  // Comes while the folder draft is unsaved: the limit wasn't edited, so it must still follow to
  // 9.
  await serverSets(9);
  // After a look elsewhere it is there as it was.
  cleanup();
  await open();
  await press(/^vm/);
  answers.set('PATCH /machines/vm', refuse('Give the whole path.'));
  await press('Save changes');
  for (const text of ['Give the whole path.', 'code', '9 agents']) screen.getByText(text);
  await press('Discard');
  expect(screen.queryByText('code')).toBeNull();
});

test('the dialog waits for a machine that is new since the token and online', async () => {
  // A request that never settles, so the dialog opens before any list has arrived.
  answers.set('GET /machines', () => new Promise(() => {}));
  machines = [testMachine('old', { headless: true })];
  render(<MachinesScreen />);
  await press('Add machine');
  list();
  const commands = { script: 'curl', manual: [], docker: 'docker' };
  answers.set('POST /machines/tokens', () => ({ info: { name: '', expiresAt: 0, maxUses: 1 }, commands }));
  await press(/^Your server or VM/);
  type('Name', 'Builder');
  // Unmounts the whole screen to show that the typed name outlives it.
  cleanup();
  render(<MachinesScreen />);
  await wait();
  await press('Add machine');
  await press(/^Your server or VM/);
  expect(screen.getByLabelText<HTMLInputElement>('Name').value).toBe('Builder');
  type('Name', '');
  await press('Get setup command');

  // Neither newcomer may end the waiting: one is offline, and the other, added without headless,
  // isn't named by the dialog even once both are online.
  machines = [...machines, testMachine('laptop'), testMachine('new', { headless: true, online: false })];
  await wait(3000);
  screen.getByRole('dialog', { name: 'Connect your machine' });
  machines = machines.map((machine) => ({ ...machine, online: true }));
  await wait(3000);
  screen.getByRole('dialog', { name: 'new is connected' });
});

test.each<[Partial<SetupForm>, object]>([
  [
    { name: '  ', fleetCount: 9 },
    { kind: 'personal', orgId: null, maxUses: 1 },
  ],
  [
    { kind: 'team', name: ' ci ', fleet: true, fleetCount: 80 },
    { kind: 'team', orgId: 'a', name: 'ci', visibility: 'everyone', maxUses: 50 },
  ],
  [
    { kind: 'team', visibility: 'selected', fleet: true, fleetCount: 1 },
    { kind: 'team', orgId: 'a', visibility: 'selected', memberIds: ['picked'], maxUses: 2 },
  ],
])('the token request for %j', (form, request) => {
  // Each form has a picked member, yet just the 'selected' one may send it. The count is 1 without
  // a fleet though 9 was entered, 80 is cut to 50 and 1 is raised to 2. Note that toEqual passes
  // over keys that are undefined, such as a blank name.
  expect(setupRequest({ ...NEW_SETUP, memberIds: ['picked'], ...form }, 'a')).toEqual({
    keyPolicy: 'team_keys',
    ...request,
  });
});
