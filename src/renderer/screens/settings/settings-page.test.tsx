// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type EditedFrom, hasChangedSince } from '../../../common/fingerprint';
import { installDesktop } from '../../testing/desktop';

// Has to run before the page's modules are evaluated, which is why they are imported with await
// further down and not at the top.
installDesktop();
/** What the server answers, by method and path without the query. */
const answers = vi.hoisted(() => new Map<string, (query: URLSearchParams, body?: unknown) => unknown>());
// Vitest lifts this call above the imports, so the map it reads is made with vi.hoisted. Just
// apiJson is replaced; the rest of the module, such as Refusal, stays real, so errors thrown by
// the answers are of the class that the page knows.
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  // Being async, it turns an answer that throws into a rejected promise, like a failed request. A
  // path without an answer rejects too, because undefined is called.
  async apiJson(address: string, { method = 'GET', body }: { method?: string; body?: unknown } = {}) {
    const [path, query] = address.split('?');
    return answers.get(`${method} ${path}`)!(new URLSearchParams(query), body);
  },
}));
// The signed-in person has the id "me", which is on no member list below, and no picture.
vi.mock('../../state/auth', () => ({
  useAuth: () => ({ user: { id: 'me', name: 'Owner', email: 'owner@example.com' } }),
}));

/**
 * Loaded here, after the desktop is installed and the mocks are registered.
 */
const { splitHref, TabNavContext } = await import('../../api/tab-nav');
const { Refusal } = await import('../../api/request');
const { notifyOrgsChanged, readSelectedWorkspace, writeSelectedWorkspace } = await import('../../api/workspace-scope');
const { scopeHandlerFor } = await import('../../state/scope-handlers');
const { SettingsPage } = await import('./settings-page');

/**
 * The person owns every workspace made here unless a test overrides the role.
 */
const org = (id: string, name: string) => ({
  id,
  name,
  role: 'owner',
  memberCount: 1,
  allowedDomains: [],
  isPersonal: id === 'pers_1',
});
/**
 * A null hint means that no key is saved; a hint such as "…aaaa" marks the slot as configured.
 */
const slot = (provider: string, label: string, hint: string | null = null) => ({
  id: `org-${provider}`,
  owner: 'team',
  provider,
  label,
  configured: hint !== null,
  hint,
  canManage: true,
});
/**
 * The hint goes to the Anthropic slot alone, so the OpenAI field is empty and ready for typing.
 */
const overview = (hint: string | null = null) => ({
  github: { canManage: true },
  keys: [slot('anthropic', 'Anthropic', hint), slot('openai', 'OpenAI')],
});
/**
 * Stands for any request that fails; tests look for its sentence on the page.
 */
const refuse = () => Promise.reject(new Error('Not now.'));

// Restores the common answers that a test may have replaced, and the stored workspace choice.
// Answers for other paths stay in the map, so a test that needs one sets it itself.
beforeEach(() => {
  localStorage.clear();
  const orgs = [org('pers_1', 'Personal'), org('a', 'Acme'), org('b', 'Other')];
  answers.set('GET /orgs', () => ({ orgs }));
  answers.set('GET /orgs/a', () => ({ org: orgs[1] }));
  answers.set('GET /orgs/a/members', () => ({ members: [] }));
  answers.set('GET /orgs/a/invites', () => ({ invites: [] }));
  answers.set('GET /workspace', () => overview());
  answers.set('GET /auth/status', () => ({}));
});
afterEach(cleanup);

interface TabHandle {
  /** The addresses that the page has moved its tab to. */
  moves: string[];
  /**
   * Changes the address from outside the page; it isn't recorded in moves.
   */
  go: (href: string) => void;
}

/**
 * Plays the part of the tab around the page: it holds the address and feeds it in through the
 * context. Navigation by the page is recorded and then followed, so a rewritten address comes back
 * in as it would in the app.
 */
function Tab({ start, handle }: { start: string; handle: TabHandle }) {
  const [href, setHref] = useState(start);
  // Wrapped in act so that the render and its effects are done when go returns, and a test can
  // look at the page straight away.
  handle.go = (next) => act(() => setHref(next));
  const navigate = (next: string) => {
    handle.moves.push(next);
    setHref(next);
  };
  return (
    <TabNavContext value={{ tabId: 'tab', ...splitHref(href), navigate } as never}>
      <SettingsPage />
    </TabNavContext>
  );
}

function open(start: string): TabHandle {
  // The empty go is replaced during the first render of Tab.
  const handle: TabHandle = { moves: [], go: () => {} };
  render(<Tab start={start} handle={handle} />);
  return handle;
}

/**
 * A promise that the test settles when it chooses, to fix the order in which answers arrive.
 */
function lateAnswer() {
  let resolve!: (answer: unknown) => void;
  const promise = new Promise((done) => {
    resolve = done;
  });
  return { promise, resolve };
}

const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }));
/**
 * Submits the form directly, as Enter would, and returns the field so that a test can read what is
 * left in it.
 */
async function submit(label: string, value: string) {
  const field = await screen.findByLabelText<HTMLInputElement>(label);
  fireEvent.change(field, { target: { value } });
  fireEvent.submit(field.form!);
  return field;
}

// The columns are the query, the heading, the addresses moved to and a text to wait for. Members
// falls back to API keys in the personal workspace, which has no such tab. "?org=a&tab=members" is
// rewritten merely because the parameters are compared as a string with tab first, while
// "?tab=unknown&org=a" already has that form and stays.
test.each([
  ['', 'API keys', [], 'Just you'],
  ['?tab=members', 'API keys', [], 'Just you'],
  ['?tab=unknown&org=a', 'General', [], 'Owner · 1 member'],
  ['?org=a&tab=members', 'Members', ['/settings?tab=members&org=a'], 'Owner · 1 member'],
  ['?org=a', 'GitHub', ['/settings?tab=github&org=a'], 'Owner · 1 member'],
  ['?github=app&org=a', 'GitHub', ['/settings?tab=github&org=a'], 'Nuvra GitHub App installed for this workspace'],
  ['?github=error', 'GitHub', ['/settings?tab=github'], 'GitHub connect failed'],
])('"/settings%s" opens "%s"', async (query, title, moves, text) => {
  const tab = open(`/settings${query}`);
  await screen.findByText(text);
  // The whole list is compared, so a second rewrite of the same address would fail too.
  expect([screen.getByRole('heading', { level: 2 }).textContent, tab.moves]).toEqual([title, moves]);
  // A workspace named in the address becomes the stored choice; without one the cleared storage
  // gives "personal".
  expect(readSelectedWorkspace()).toBe(query.includes('org=a') ? 'a' : 'personal');
});

// The two tabs load in different ways, keys through the shared overview and cloud in its own card,
// so both are tried.
test.each([
  ['keys', 'GET /workspace', overview(), 'Workspace keys'],
  ['cloud', 'GET /workspace/sandbox-account', { unavailable: 'No agents run there.' }, 'No agents run there.'],
])('a failed load of the tab "%s" can be tried again', async (tab, request, answer, text) => {
  // Refused at first and answered before the retry, so the text can come from the second request
  // alone.
  answers.set(request, refuse);
  open(`/settings?tab=${tab}&org=a`);
  expect((await screen.findByRole('alert')).textContent).toContain('Not now.');
  expect(document.querySelector('.animate-wait')).toBeNull();
  answers.set(request, () => answer);
  await press('Try again');
  await screen.findByText(text);
});

test('the address forgets its workspace once another is chosen, or a reload would lead back', async () => {
  const tab = open('/settings?tab=keys&org=a');
  await screen.findByText(/^Settings for Acme/);
  // The choice is stored before the tab's handler hears of it. The expected address has no org, so
  // a reload would go by the stored "b".
  act(() => {
    writeSelectedWorkspace('b');
    scopeHandlerFor('tab')!.onSelectScope('b');
  });
  await screen.findByText(/^Settings for Other/);
  expect([tab.moves, readSelectedWorkspace()]).toEqual([['/settings?tab=keys'], 'b']);
});

test('neither the keys of one workspace nor what was typed for it stand under the name of the next', async () => {
  const other = lateAnswer();
  // Acme answers at once and the other workspace is held back, which keeps the moment between the
  // two open for a look.
  answers.set('GET /workspace', (query) => (query.get('orgId') === 'a' ? overview('…aaaa') : other.promise));
  const tab = open('/settings?tab=keys&org=a');
  await screen.findByText('…aaaa');
  fireEvent.change(screen.getByLabelText('Workspace OpenAI key'), { target: { value: 'for-acme' } });
  tab.go('/settings?tab=keys&org=b');
  // Checked without waiting: the old hint must be gone before the new answer is there.
  expect(screen.queryByText('…aaaa')).toBeNull();
  other.resolve(overview());
  // The field has the same label in both workspaces, so an empty value proves that it was made
  // anew.
  expect((await screen.findByLabelText<HTMLInputElement>('Workspace OpenAI key')).value).toBe('');
});

test('whoever is made an admin can change the keys that they look at', async () => {
  // The role is changed in the list of workspaces and in the slot's canManage together, as both
  // decide what the page offers.
  const answerAs = (role: string) => {
    answers.set('GET /orgs', () => ({ orgs: [{ ...org('a', 'Acme'), role }] }));
    answers.set('GET /workspace', () => ({ keys: [{ ...slot('openai', 'OpenAI'), canManage: role === 'admin' }] }));
  };
  answerAs('member');
  open('/settings?tab=keys&org=a');
  await screen.findByText('OpenAI');
  expect(screen.queryByLabelText('Workspace OpenAI key')).toBeNull();
  answerAs('admin');
  // Only the list of workspaces is announced as changed. The field can appear only if the new role
  // also leads to a fresh load of the keys.
  act(notifyOrgsChanged);
  await screen.findByLabelText('Workspace OpenAI key');
});

// The Anthropic save starts first and is answered last. Its answer has to be merged into keys that
// already hold the OpenAI one: 1/2, then 2/2. Merged into the keys from when it was sent, it would
// leave the count at 1/2.
test('of two keys saved at once, neither answer undoes the other', async () => {
  const slow = lateAnswer();
  answers.set('PUT /orgs/a/anthropic-key', () => slow.promise);
  answers.set('PUT /orgs/a/openai-key', () => ({ openaiKeyConfigured: true, openaiKeyHint: '…2222' }));
  open('/settings?tab=keys&org=a');
  await submit('Workspace Anthropic key', 'one');
  await submit('Workspace OpenAI key', 'two');
  await screen.findByText('1/2 added');
  slow.resolve({ anthropicKeyConfigured: true, anthropicKeyHint: '…1111' });
  await screen.findByText('2/2 added');
});

test('a credit that was paid leaves the field even when the reload fails', async () => {
  // Paying also breaks the next load of the entitlements, so the payment succeeds and the reload
  // after it fails.
  const credit = vi.fn(() => void answers.set('GET /orgs/a/entitlements', refuse));
  // 9 of 10 drivers is 90 percent, which the last assertion expects to be shown in the danger
  // colour.
  const record = { canCreditWallet: true, limits: { maxDrivers: 10 }, usage: { drivers: 9 } };
  // 0.4 cents is less than one cent, hence the "<$0.01" that is awaited below.
  answers.set('GET /orgs/a/token-usage', () => ({
    totals: { inputTokens: 1, outputTokens: 1, turns: 1, costCents: 0.4 },
  }));
  answers.set('GET /orgs/a/entitlements', () => record);
  answers.set('POST /admin/orgs/a/wallet', credit);
  open('/settings?tab=usage&org=a');
  await screen.findByText('<$0.01');
  // A negative credit must not be sent; the single call counted at the end belongs to 12.5.
  await submit('Credit in dollars', '-3');
  const field = await submit('Credit in dollars', '12.5');
  await screen.findByText('Not now.');
  // Pressed again after the failed reload. The field is empty by then, so nothing is paid a second
  // time.
  await press('Add');
  expect([field.value, credit.mock.calls.length]).toEqual(['', 1]);
  expect(screen.getByRole('progressbar', { name: 'Drivers' }).innerHTML).toContain('bg-danger');
});

test('a link that the clipboard refused isn’t called copied', async () => {
  // jsdom brings no clipboard of its own, so one that rejects is put in place.
  Object.assign(navigator, { clipboard: { writeText: refuse } });
  answers.set('POST /orgs/a/invites', () => ({ invite: { code: 'code', role: 'member' } }));
  open('/settings?tab=members&org=a');
  await screen.findByText('No active invite links.');
  await press('Create link');
  await screen.findByText('Member invite link created');
  await press('Copy');
  expect((await screen.findByRole('alert')).textContent).toContain('couldn’t be copied');
});

test('without mail the domains say that nobody can join by them', async () => {
  // Without mail an address can't be confirmed, so listed domains let nobody in.
  answers.set('GET /auth/mail-status', () => ({ enabled: false }));
  open('/settings?tab=general&org=a');
  await screen.findByText(/nobody can join by their domain/);
});

test('a name that another admin has given meanwhile stays when the domains are saved', async () => {
  const saves: unknown[] = [];
  // The first save is refused with 409 while the name changes on the server; the second goes
  // through. The body is recorded before either outcome, so saves[1] is the retry.
  answers.set('PATCH /orgs/a', (_query, body) => {
    saves.push(body);
    if (saves.length > 1) return { org: { ...org('a', 'Renamed'), allowedDomains: ['a.example'] } };
    answers.set('GET /orgs/a', () => ({ org: org('a', 'Renamed') }));
    throw new Refusal('Somebody has saved this.', 409);
  });
  open('/settings?tab=general&org=a');
  const domains = await submit('Allowed email domains', 'a.example');
  await screen.findByText('Somebody has saved this.');
  await screen.findByDisplayValue('Renamed');
  // The reload brings in the new name but must leave the typed domains alone.
  expect(domains.value).toBe('a.example');
  fireEvent.submit(domains.form!);
  await screen.findByText('Workspace settings saved');
  // Only what was changed is sent, so that the name alone is no conflict.
  expect(saves[1]).toEqual({ allowedDomains: ['a.example'], editedFrom: { allowedDomains: expect.any(String) } });
});

test('the links that end with an admin’s demotion leave the list', async () => {
  const admin = { userId: 'u', name: 'Admin', email: 'admin@example.com', role: 'admin' };
  answers.set('GET /orgs/a/members', () => ({ members: [admin] }));
  answers.set('GET /orgs/a/invites', () => ({ invites: [{ code: 'c', role: 'admin' }] }));
  // Both lists change only when the demotion arrives, so the page has to load the invites again,
  // not just the members, for the link to go.
  answers.set('PATCH /orgs/a/members/u', () => {
    answers.set('GET /orgs/a/members', () => ({ members: [{ ...admin, role: 'member' }] }));
    answers.set('GET /orgs/a/invites', () => ({ invites: [] }));
  });
  open('/settings?tab=members&org=a');
  await screen.findByRole('button', { name: 'Revoke' });
  fireEvent.change(screen.getByLabelText('Role for Admin'), { target: { value: 'member' } });
  await screen.findByText('No active invite links.');
});

test('the delay before an issue starts stays as it was typed and saved', async () => {
  let settings = {
    defaultPickupDelayMs: 600_000,
    autoStart: true,
    maxConcurrent: 2,
    backend: 'codex',
    modelId: 'auto',
  };
  answers.set('GET /issues/settings', () => settings);
  // Acts as a server that refuses a save when the record no longer matches editedFrom, and
  // otherwise stores the body whole. Since nothing is merged here, the 5 at the end must have been
  // sent by the page.
  answers.set('PUT /issues/settings', (_query, body) => {
    const { editedFrom, ...wanted } = body as typeof settings & { editedFrom: EditedFrom };
    if (hasChangedSince(settings, editedFrom)) throw new Refusal('Somebody has saved this.', 409, 'record_changed');
    settings = wanted;
    return settings;
  });
  open('/settings?tab=automation&org=a');
  await screen.findByText('10 min · 2 at a time');
  const delay = screen.getByLabelText<HTMLInputElement>('Delay (minutes)');
  fireEvent.change(delay, { target: { value: '0.5' } });
  // Another admin has saved something else since.
  settings = { ...settings, maxConcurrent: 5 };
  // The page was loaded with 2 at a time and the server now holds 5; the save has to keep both the
  // 5 and the new delay.
  await press('Save pickup');
  await screen.findByText('Pickup settings saved');
  expect(delay.value).toBe('0.5');
  // Half a minute is stored as 30000 ms and rounds to 1 in the summary, while the field keeps
  // "0.5".
  await screen.findByText('1 min · 5 at a time');
});
