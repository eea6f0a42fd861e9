// @vitest-environment jsdom

import { act, cleanup, fireEvent, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import { asked, memory, serveBrain, serveMemories, writes } from '../../testing/memory';
import { answers, requests, serve } from '../../testing/played-server';
import { stubResizeObserver } from '../../testing/resize-observer';

installDesktop();
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me' } }) }));
vi.mock('../../state/use-workspace-socket');
// jsdom has neither Web Workers nor sizes.
vi.mock('../../lib/ask-worker', async () => {
  const { layout } = await import('./knowledge/graph/layout');
  return { workerQuestions: () => async (graph: never) => layout(graph) };
});
stubResizeObserver();

const { alerts, open: openTab, press, settle, type, typed } = await import('../../testing/screen-tab');
const { clearOrgs } = await import('../../state/orgs-store');
const { useWorkspaceSocket } = await import('../../state/use-workspace-socket');
const { changeDraft } = await import('../../state/drafts');
const { KnowledgePage } = await import('./knowledge-screen');

const SETTINGS = { supermemoryConfigured: true, keySource: 'server', autoMemory: 'auto', searchThreshold: 0.25 };
const overview = (proposed = 0) => ({
  counts: { active: 0, proposed, byScope: {}, byKind: {} },
  usage: { month: 'May', total: 0, operations: {} },
  settings: SETTINGS,
  repos: [{ repoKey: 'acme-api', repoUrl: 'https://www.github.com/acme/api', count: 2 }],
  recentReceipts: [],
});

async function open(query: string, role = 'admin') {
  serve('GET /orgs', { orgs: [{ id: 'o', name: 'Team', role }] });
  await openTab(KnowledgePage, `/knowledge?org=o&${query}`);
}

async function announce() {
  act(() => vi.mocked(useWorkspaceSocket).mock.lastCall![1]['memory-updated']!());
  await settle();
}
const card = (name: string) => within(screen.getByRole('article', { name }));
const cards = () => screen.queryAllByRole('article').map((each) => each.getAttribute('aria-label'));
const dialog = () => within(screen.getByRole('dialog'));
const lists = () =>
  asked()
    .map(([route]) => route)
    .filter((route) => route.startsWith('GET /memories?'));

beforeEach(() => {
  vi.useFakeTimers();
  answers.clear();
  requests.length = 0;
  clearOrgs();
  serveBrain('GET /overview', overview());
  serveMemories();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test.each([
  ['', 'Overview', false],
  ['tab=proposals', 'Learned', false],
  ['tab=none&memory=m', 'Workspace & repos', true],
  ['tab=mine&memory=m', 'My memory', true],
  ['tab=activity&memory=m', 'Activity', false],
])('the address "%s" opens %s', async (query, tab, hasDrawer) => {
  await open(query);
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe(tab);
  expect(screen.queryByRole('dialog') !== null).toBe(hasDrawer);
});

test('what was written in a memory that somebody has archived meanwhile is shown, and only that', async () => {
  for (const id of ['archived', 'active', 'elsewhere']) {
    changeDraft(`me:memory:${id}`, { content: '' }, { content: `Written in ${id}` });
  }
  serveMemories(memory('archived', { status: 'archived' }), memory('active'));
  await open('tab=activity');
  const left = screen.getAllByRole('region', { name: 'What you wrote' });
  expect(left.map(({ textContent }) => textContent)).toEqual([expect.stringMatching(/Written in archived$/)]);
});

describe('the browser', () => {
  test('offers what each status and scope allows, with the pinned ones first', async () => {
    serveMemories(
      memory('proposal', { status: 'proposed', pinned: true }),
      memory('archived', { status: 'archived', pinned: true }),
      memory('of a repository', { scope: 'repo' }),
      memory('pinned', { pinned: true }),
    );
    await open('tab=memories');
    await press('All');
    const offers = (name: string | null) =>
      card(name!)
        .getAllByRole('button')
        .flatMap((button) => button.getAttribute('aria-label')?.split(' ')[0] ?? []);
    expect(cards().map((name) => [name, ...offers(name)])).toEqual([
      ['pinned', 'Edit', 'Unpin', 'Archive'],
      ['proposal', 'Accept', 'Reject', 'Edit'],
      ['archived'],
      ['of a repository', 'Edit', 'Pin', 'Promote', 'Archive'],
    ]);
  });

  test('asks once after typing pauses, and an older answer never replaces a newer one', async () => {
    await open('tab=memories');
    let answerOlder: (answer: unknown) => void;
    serveBrain('GET /memories', new Promise((resolve) => (answerOlder = resolve)));
    await press('Decision');
    serveMemories(memory('newer'));
    for (const text of ['re', ' retry ']) {
      type('Search memories', text);
      await settle(249);
    }
    await settle(1);
    answerOlder!({ memories: [memory('older')] });
    await settle();
    expect(cards()).toEqual(['newer']);
    expect(lists().slice(1)).toEqual([
      'GET /memories?scope=shared%2Crepo&status=active&kind=decision',
      'GET /memories?scope=shared%2Crepo&status=active&kind=decision&q=retry',
    ]);
  });

  test('edits the whole memory and not its preview, or not at all', async () => {
    serveMemories(memory('m'), memory('gone'));
    serveBrain('GET /memories/gone', new Error('Memory not found'));
    serveBrain('PATCH /memories/m', { memory: memory('m') });
    await open('tab=memories');
    await press('Edit', 'button', card('gone'));
    expect([alerts(), screen.queryByRole('dialog')]).toEqual([['Memory not found'], null]);

    await press('Edit', 'button', card('m'));
    type('Title', ' New ');
    await press('Save changes');
    expect(writes()).toEqual([['PATCH /memories/m', { title: 'New', editedFrom: { title: expect.any(String) } }]]);
  });

  test('the editor keeps its text through every refusal, and sends no address that it no longer shows', async () => {
    serveBrain('POST /memories', new Error('That is not a repository.'));
    await open('tab=memories');
    await press('New memory');
    const refusal = async () => {
      await press('Save memory');
      return alerts()[0];
    };
    type('Content', 'Three tries');
    expect(await refusal()).toBe('Title and content are required');
    type('Title', 'Retries');
    await press(/^New repository/, 'radio');
    expect(await refusal()).toBe('Repository URL is required for repository memory');
    type('Repository', ' nonsense ');
    expect([await refusal(), typed('Content')]).toEqual(['That is not a repository.', 'Three tries']);

    serveBrain('POST /memories', { memory: memory('m') });
    await press(/^acme\/api/, 'radio');
    await press('Save memory');
    const written = { scope: 'repo', kind: 'decision', title: 'Retries', content: 'Three tries', pinned: false };
    expect(writes().map(([, body]) => body)).toEqual([
      { ...written, repoUrl: 'nonsense' },
      { ...written, scopeId: 'acme-api' },
    ]);
    await press('New memory');
    expect(typed('Title')).toBe('');
  });

  test('what was begun for oneself or for one repository never lands in the workspace unseen', async () => {
    await open('tab=mine');
    await press('New memory');
    type('Content', 'Only for me');
    cleanup();
    await open('tab=memories');
    await press('New memory');
    expect(typed('Content')).toBe('');
    type('Title', 'Retries');
    type('Content', 'Three tries');
    await press(/^acme\/api/, 'radio');
    cleanup();
    serveBrain('GET /overview', { ...overview(), repos: [] });
    await open('tab=memories');
    await press('New memory');
    await press('Save memory');
    expect([alerts(), writes()]).toEqual([['The chosen repository isn’t listed now. Choose where it lives.'], []]);
  });

  test('a member sees the proposal that was made of a new memory, and who can accept it', async () => {
    await open('tab=memories', 'member');
    await press('New memory');
    expect(screen.queryByRole('switch', { name: 'Pin' })).toBeNull();
    type('Title', 'Retries');
    type('Content', 'Three tries');
    const proposal = memory('p', { status: 'proposed' });
    serveBrain('POST /memories', { memory: proposal });
    serveMemories(proposal);
    await press('Save memory');
    expect(cards()).toEqual(['p']);
    serveBrain('GET /memories/p/similar', { hits: [] });
    await press('Accept');
    dialog().getByText('Only owners and admins of the workspace can accept it.');
    expect(dialog().queryByRole('button', { name: /^Accept/ })).toBeNull();
  });

  test('a member’s own memory is only proposed to the workspace', async () => {
    const own = memory('m', { scope: 'user' });
    serveMemories(own);
    await open('tab=mine', 'member');
    await press(/^Promote/);
    await press('Move');
    await press('Propose');
    expect(writes()).toEqual([['POST /memories/m/promote', { scope: 'shared', mode: 'move', version: own.updatedAt }]]);
  });
});

describe('the learned feed', () => {
  test('a proposal replaces its duplicate; checks that fail say so', async () => {
    serveMemories(memory('p', { status: 'proposed' }));
    serveBrain('GET /memories/p/similar', new Error('No search.'));
    serveBrain('GET /memories/p/receipts', new Error('No receipts.'));
    serveBrain('POST /memories/p/accept', { memory: memory('p') });
    await open('tab=learned');
    await press('Review');
    expect(alerts()).toEqual(['No search.Try again', 'No receipts.Try again']);
    expect(screen.queryByText(/safe to accept|Not injected/)).toBeNull();

    const hit = { text: 'Alike', similarity: 0.876 };
    serveBrain('GET /memories/p/similar', {
      hits: [
        { ...hit, id: '1', memoryId: 'old', updatedAt: 7 },
        { ...hit, id: '2' },
      ],
    });
    await press('Try again', 'button', within(screen.getByRole('region', { name: 'Similar active memories' })));
    expect(screen.getAllByText('88% similar')).toHaveLength(2);
    await press('Accept & supersede');
    expect(writes()).toEqual([
      [
        'POST /memories/p/accept',
        { version: memory('p').updatedAt, wordingIds: [], supersedesId: 'old', supersedesVersion: 7 },
      ],
    ]);
    expect(screen.queryByRole('dialog')).toBeNull();
  });

  test('a proposal is accepted once nothing can come above the button any more', async () => {
    serveMemories(memory('p', { status: 'proposed' }));
    let answer: (answer: unknown) => void;
    serveBrain('GET /memories/p/similar', new Promise((resolve) => (answer = resolve)));
    await open('tab=learned');
    await press('Review');
    const buttons = () => dialog().queryAllByRole('button', { name: /^Accept/ });
    expect(buttons()).toEqual([]);
    answer!({ hits: [{ id: 'old', memoryId: 'old', text: 'Alike', similarity: 0.5 }] });
    await settle();
    expect(buttons().map(({ textContent }) => textContent)).toEqual(['Accept & supersede', 'Accept as new memory']);
  });

  test('shows all wordings of a proposal, of which a person picks the one that holds', async () => {
    const worded = (...ids: string[]) =>
      ids.map((id) => ({
        id,
        title: `Title ${id}`,
        content: `Said in ${id}`,
        createdByName: `Agent ${id}`,
        createdAt: 1,
      }));
    const proposal = memory('p', { status: 'proposed', wordings: worded('a', 'b') });
    serveMemories(proposal);
    const old = { id: 'old', memoryId: 'old', updatedAt: 7, text: 'Alike', similarity: 0.5 };
    for (const id of ['p', 'a', 'b']) {
      serveBrain(`GET /memories/${id}/similar`, { hits: id === 'b' ? [old] : [] });
      for (const action of ['accept', 'reject']) serveBrain(`POST /memories/${id}/${action}`, { memory: proposal });
    }
    await open('tab=learned');
    for (const text of ['Said in a', 'Said in b']) card('p').getByText(text, { exact: false });
    const accept = async (wording: RegExp, button: string, keepsRest = false) => {
      await press('Review');
      expect(dialog().queryByRole('button', { name: /^Accept/ })).toBeNull();
      await press(wording, 'radio');
      if (keepsRest) await press('Archive the rest', 'checkbox');
      await press(button);
      expect(screen.queryByRole('dialog')).toBeNull();
    };
    await accept(/All of p/, 'Accept as new memory');
    await accept(/Agent a.*Said in a/, 'Accept as new memory', true);
    await accept(/Agent b.*Said in b/, 'Accept & supersede');
    await press('Dismiss');
    const version = proposal.updatedAt;
    expect(writes()).toEqual([
      ['POST /memories/p/accept', { version, wordingIds: ['a', 'b'] }],
      ['POST /memories/a/accept', { version, wordingIds: [] }],
      [
        'POST /memories/b/accept',
        { version, wordingIds: ['p', 'a'], supersedesId: old.memoryId, supersedesVersion: old.updatedAt },
      ],
      ['POST /memories/p/reject', { version, wordingIds: ['a', 'b'] }],
    ]);

    // Another one comes while a hand is on its way.
    serveMemories({ ...proposal, wordings: worded('a', 'b', 'late') });
    await announce();
    await press('Dismiss');
    expect(writes()).toHaveLength(4);
    await settle(1000);
    await press('Dismiss');
    expect(writes().at(-1)).toEqual(['POST /memories/p/reject', { version, wordingIds: ['a', 'b', 'late'] }]);
  });

  test('takes no press on a proposal that somebody else has moved, and goes on at once after one’s own', async () => {
    const [upper, lower, last] = ['upper', 'lower', 'last'].map((id) => memory(id, { status: 'proposed' }));
    const dismiss = (id: string) => press('Dismiss', 'button', card(id));
    const dismissed = () => writes().map(([request]) => request.split('/')[2]);
    for (const id of ['lower', 'last']) serveBrain(`POST /memories/${id}/reject`, { memory: lower });
    serveMemories(upper!, lower!, last!);
    await open('tab=learned');
    serveMemories(lower!, last!);
    await announce();
    await dismiss('lower');
    expect(dismissed()).toEqual([]);
    await settle(1000);
    serveMemories(last!);
    await dismiss('lower');
    await dismiss('last');
    expect(dismissed()).toEqual(['lower', 'last']);
  });

  test('forgets only after a yes, and keeps what the server refuses to forget', async () => {
    serveMemories(memory('lesson', { source: 'auto_run' }), memory('written'));
    await open('tab=learned');
    const forget = async (answer: string) => {
      await press('Forget', 'button', card('lesson'));
      await press(answer, 'button', dialog());
    };
    await forget('Cancel');
    expect(writes()).toEqual([]);
    serveBrain('POST /memories/lesson/archive', new Error('Not now.'));
    await forget('Forget');
    expect([cards(), alerts()]).toEqual([['lesson'], ['Not now.']]);
    serveBrain('POST /memories/lesson/archive', { memory: memory('lesson') });
    await forget('Forget');
    expect([cards(), alerts()]).toEqual([[], []]);
  });

  test('what was learned “Today” is of this week after a day on view', async () => {
    serveMemories(memory('lesson', { source: 'auto_run', createdAt: Date.now() }));
    await open('tab=learned');
    screen.getByText(/^Today/);
    vi.setSystemTime(Date.now() + 25 * 3_600_000);
    await settle(60_000);
    screen.getByText(/^This week/);
  });

  test('its count gives way to the overview’s once it is left', async () => {
    serveMemories(memory('p', { status: 'proposed' }));
    await open('tab=learned');
    screen.getByRole('tab', { name: /^Learned\s*1$/ });
    await press('Overview', 'tab');
    serveBrain('GET /overview', overview(2));
    await announce();
    screen.getByRole('tab', { name: /^Learned\s*2$/ });
  });
});

test('a number field shows what the server stored', async () => {
  serveBrain('GET /settings', { settings: SETTINGS });
  await open('tab=settings');
  const enter = async (text: string, answer: unknown) => {
    serveBrain('PATCH /settings', answer);
    type('Similarity threshold', text);
    fireEvent.blur(screen.getByLabelText('Similarity threshold'));
    await settle();
    return typed('Similarity threshold');
  };
  const clamped = { settings: { ...SETTINGS, searchThreshold: 0.95 } };
  expect([await enter('0.97', clamped), await enter('2', clamped), await enter('', new Error('No.'))]).toEqual([
    '0.95',
    '0.95',
    '0.95',
  ]);
  expect(writes().map(([, body]) => body)).toEqual([0.97, 2, 0].map((searchThreshold) => ({ searchThreshold })));
  expect(alerts()).toEqual(['No.']);
});

test('a member reads the settings and the receipts, and isn’t told that there are none when they failed', async () => {
  serveBrain('GET /settings', { settings: SETTINGS });
  serveBrain('GET /receipts', new Error('No receipts.'));
  await open('tab=settings', 'member');
  const enabled = screen.getByRole('tabpanel').querySelectorAll(':is(button, input):not(:disabled)');
  expect([...enabled].map(({ textContent }) => textContent)).toEqual(['Test']);

  await press('Activity', 'tab');
  expect([alerts(), screen.queryByText('No memory use')]).toEqual([['No receipts.Try again'], null]);
  expect(asked().map(([route]) => route)).not.toContain('GET /audit');
});

test('without the list of workspaces the personal one is waited for', async () => {
  localStorage.clear();
  serve('GET /orgs', new Error('Away.'));
  await openTab(KnowledgePage, '/knowledge');
  expect(alerts()).toEqual(['Away.Try again']);
  serve('GET /orgs', { orgs: [{ id: 'o', name: 'Personal', isPersonal: true, role: 'owner' }] });
  await press('Try again');
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('Overview');
});

test('a failure of the page and of its list is said once, and both are tried again', async () => {
  serveBrain('GET /overview', new Error('Away.'));
  serveBrain('GET /receipts', new Error('Away.'));
  await open('tab=activity', 'member');
  expect(alerts()).toEqual(['Away.Try again']);

  serveBrain('GET /overview', overview());
  serveBrain('GET /receipts', new Error('No receipts.'));
  await press('Try again');
  expect(alerts()).toEqual(['No receipts.Try again']);
});

test('the graph lights a node’s neighbours, opens a memory and says how many it leaves out', async () => {
  const node = (id: string, kind = 'note') => ({ id, kind, scope: 'shared', label: id, weight: 1, status: 'active' });
  const edges = ['a', 'missing'].map((to) => ({ from: 's', to, rel: 'in_scope' }));
  serveBrain('GET /graph', { graph: { nodes: [node('s', 'scope'), node('a'), node('b')], edges, total: 900 } });
  serveMemories(memory('a'));
  await open('tab=graph');
  screen.getByText(/^2 of 900 memories/);
  const dots = [...screen.getByRole('img', { name: 'Memory graph' }).querySelectorAll('circle')];
  fireEvent.pointerOver(dots[0]!);
  expect(dots.map((dot) => dot.getAttribute('opacity'))).toEqual(['1', '1', '0.2']);
  fireEvent.click(dots[1]!);
  await settle();
  screen.getByRole('dialog', { name: 'a' });
});
