// @vitest-environment jsdom

import { act, cleanup, fireEvent, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { AskMessage, AskSource, AskStreamEvent } from '../../../common/ask';
import { HAND_MS } from '../../../common/durations';
import { installDesktop } from '../../testing/desktop';
import { answers, requests, serve, serveLater } from '../../testing/played-server';
import { stubResizeObserver } from '../../testing/resize-observer';

installDesktop();
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (await import('../../testing/played-server')).playedJson,
}));
vi.mock('../../api/ask', async (original) => ({ ...(await original<object>()), streamAsk: vi.fn() }));
vi.mock('../../state/auth', () => ({ useAuth: () => ({ user: { id: 'me', name: 'Me' } }) }));
stubResizeObserver();

const { alerts, open: openTab, press, settle, type, typed } = await import('../../testing/screen-tab');
const { streamAsk } = await import('../../api/ask');
const { setArdixContext, takeArdixContext } = await import('../../chat/ardix/ardix-context');
const { clearOrgs } = await import('../../state/orgs-store');
const { broadcastScope, scopeHandlerFor } = await import('../../state/scope-handlers');
const { readSelectedWorkspace, writeSelectedWorkspace } = await import('../../api/workspace-scope');
const { tempMessage } = await import('./ask/ask-state');
const { AskNuvraScreen } = await import('./ask-nuvra-screen');

const BOX = 'Ask Ardix';
const SETTINGS = {
  enabled: true,
  includeRooms: true,
  maxSources: 8,
  retentionDays: 90,
  dailyLimitOverride: null,
  provider: 'anthropic',
};
const response = (settings = {}, more = {}) => ({
  settings: { ...SETTINGS, ...settings },
  canManage: true,
  usedToday: 2,
  modelConfigured: true,
  brainConfigured: true,
  ...more,
});
const thread = (id: string) => ({ id, title: `About ${id}`, messageCount: 2, updatedAt: 1 });
const source = (n: number, href: string | null) =>
  ({ n, kind: 'memory', title: `Source ${n}`, subtitle: '', snippet: '', score: 0.5, href }) as AskSource;
const answer = (content: string, more: Partial<AskMessage> = {}): AskMessage => ({
  ...tempMessage(content, 'old'),
  id: 'answer',
  role: 'assistant',
  ...more,
});
const META: AskStreamEvent = { type: 'meta', userMessageId: 'asked', threadId: 'new' };
const DONE: AskStreamEvent = {
  type: 'done',
  message: answer('Twelve a seat.', { id: 'stored' }),
  thread: thread('new'),
};
const CONTEXT = { kind: 'issue', title: 'Retry payouts', snippet: 'They fail.', issueId: 'i' } as const;

const route = (method: string, path: string, org = 'o') => `${method} /ask-nuvra/${org}${path}`;
const serveOld = (more?: Partial<AskMessage>) =>
  serve(route('GET', '/threads/old'), { thread: thread('old'), messages: [answer('Said before.', more)] });
const open = (query = '', isActive = true) => openTab(AskNuvraScreen, `/ask?org=o${query}`, isActive);
const shows = (text: string | RegExp) => screen.queryByText(text, { ignore: 'textarea' }) !== null;
const box = () => screen.getByLabelText<HTMLTextAreaElement>(BOX);
const dialog = () => within(screen.getAllByRole('dialog').at(-1)!);

/** Sends a question whose stream the test plays. Like a real one, it may bring more after it was stopped. */
async function ask(question = 'What does it cost?') {
  let end: (error?: Error) => void;
  vi.mocked(streamAsk).mockReturnValueOnce(
    new Promise((resolve, reject) => {
      end = (error) => (error ? reject(error) : resolve());
    }),
  );
  type(BOX, question);
  await settle(HAND_MS);
  await press('Send prompt');
  const [, request, onEvent, signal] = vi.mocked(streamAsk).mock.lastCall!;
  const step = async (action: () => void) => {
    act(action);
    await settle(20);
  };
  return {
    request,
    signal,
    send: (...events: AskStreamEvent[]) => step(() => events.forEach(onEvent)),
    end: (error?: Error) => step(() => end(error)),
  };
}

beforeEach(() => {
  vi.useFakeTimers();
  answers.clear();
  requests.length = 0;
  sessionStorage.clear();
  clearOrgs();
  serve('GET /orgs', { orgs: ['o', 'p'].map((id) => ({ id, name: id, role: 'admin' })) });
  for (const org of ['o', 'p']) {
    serve(route('GET', '/settings', org), response());
    serve(route('GET', '/threads', org), { threads: [thread('old')] });
    serve(route('GET', '/digest', org), new Error('No digest'));
  }
  serveOld();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

describe('asking', () => {
  test('an answer streams in, opens its conversation without loading it, and counts', async () => {
    serve(route('GET', '/settings'), response({ dailyLimitOverride: 3 }));
    setArdixContext(CONTEXT);
    const tab = await open();
    expect(shows('1 left today')).toBe(true);
    const stream = await ask();
    expect(stream.request).toMatchObject({ threadId: null, source: 'issue', issueId: 'i', pinned: { href: null } });
    await stream.send(META, { type: 'sources', sources: [source(1, null)] }, { type: 'status', stage: 'reading' });
    expect([shows('Source 1'), shows('Reading sources…')]).toEqual([true, true]);
    await stream.send({ type: 'delta', text: 'Twe' }, { type: 'delta', text: 'lve' });
    expect([shows('Twelve'), tab.href]).toEqual([true, '/ask?org=o']);

    await stream.send(DONE);
    await stream.end();
    expect([shows('Twelve a seat.'), shows('Twelve'), shows(CONTEXT.title)]).toEqual([true, false, false]);
    expect([tab.href, alerts()]).toEqual(['/ask?org=o&thread=new', []]);
    expect([box().disabled, box().placeholder]).toEqual([true, 'Daily question limit reached']);

    // Midnight passes while the screen stays open.
    serve(route('GET', '/settings'), response({ dailyLimitOverride: 3 }, { usedToday: 0 }));
    await settle(61_000);
    expect([box().disabled, shows('3 left today')]).toEqual([false, true]);
  });

  test.each<[string, AskStreamEvent[], Error | undefined, string, boolean]>([
    ['is refused', [], new Error('Enough for today.'), 'Enough for today.', false],
    ['ends at once', [], undefined, 'Ask failed', false],
    ['ends without an answer', [META], undefined, 'Ask failed', true],
    ['breaks off', [META, { type: 'delta', text: 'Twe' }], new TypeError('network error'), 'Ask failed', true],
    ['brings an error', [META, { type: 'error', error: 'No model.' }], undefined, 'No model.', true],
  ])('a question whose stream %s is never lost', async (_, events, failure, sentence, isStored) => {
    setArdixContext(CONTEXT);
    await open();
    const stream = await ask('Why?');
    await stream.send(...events);
    await stream.end(failure);
    expect(alerts()).toEqual([`${sentence}Dismiss`]);
    expect([shows('Why?'), typed(BOX)]).toEqual([isStored, isStored ? '' : 'Why?']);
    expect([shows('Twe'), shows(CONTEXT.title)]).toEqual([false, true]);
  });

  test('stopping is no failure, and doesn’t send what stands in the composer', async () => {
    await open();
    const stream = await ask('Why?');
    vi.mocked(streamAsk).mockClear();
    await settle(HAND_MS);
    await press('Stop generating');
    await stream.end(new DOMException('Aborted', 'AbortError'));
    expect([stream.signal.aborted, alerts(), typed(BOX)]).toEqual([true, [], 'Why?']);
    expect(streamAsk).not.toHaveBeenCalled();
  });

  test('a stream that was left never writes into the conversation opened after it', async () => {
    const tab = await open();
    const left = await ask();
    await press('Conversation history');
    await press(/^About old/);
    const next = await ask('And now?');
    await left.send(META, { type: 'delta', text: 'Late' }, DONE);
    await left.end(new Error('Late failure'));
    expect([left.signal.aborted, next.request.threadId, tab.href]).toEqual([true, 'old', '/ask?org=o&thread=old']);
    expect([shows(/Late|Twelve|cost/), alerts(), typed(BOX)]).toEqual([false, [], '']);
    expect([shows('Said before.'), shows('Searching the team brain…')]).toEqual([true, true]);
  });

  test('half a question is found again with what it is about', async () => {
    setArdixContext(CONTEXT);
    await open();
    type(BOX, 'Why');
    cleanup();
    await open();
    expect([typed(BOX), shows(CONTEXT.title)]).toEqual(['Why', true]);
    // As when another window turns to another workspace, where it is asked about too.
    act(() => broadcastScope('p'));
    await settle();
    expect([typed(BOX), shows(CONTEXT.title)]).toEqual(['', true]);
    await press('Remove tagged context');
    cleanup();
    await open();
    expect([typed(BOX), shows(CONTEXT.title)]).toEqual(['Why', true]);
    await press('Remove tagged context');
    expect(shows(CONTEXT.title)).toBe(false);
  });

  test('a context of one workspace stands in no other one’s window', async () => {
    setArdixContext(CONTEXT);
    await open();
    cleanup();
    await openTab(AskNuvraScreen, '/ask?org=p');
    expect(shows(CONTEXT.title)).toBe(false);
    cleanup();
    await open();
    await press('Remove tagged context');
  });

  test('another workspace ends the answer, opens no conversation and keeps the pinned text', async () => {
    setArdixContext(CONTEXT);
    const tab = await open('&thread=old');
    const stream = await ask();
    act(() => broadcastScope('p'));
    await settle();
    await stream.send(META, DONE);
    expect([stream.signal.aborted, tab.href, alerts()]).toEqual([true, '/ask?org=p', []]);
    expect([shows('What do you want to know?'), shows(CONTEXT.title)]).toEqual([true, true]);
  });

  test('a team that is made here isn’t asked for the conversation of the former one', async () => {
    const tab = await open('&thread=old');
    serve('POST /orgs', { org: { id: 'p', name: 'p', role: 'owner' } });
    act(() => scopeHandlerFor('tab')!.onNewTeam());
    type('Team name', 'p');
    await press('Create team');
    expect([tab.href, alerts(), shows('What do you want to know?')]).toEqual(['/ask', [], true]);
    expect(readSelectedWorkspace()).toBe('p');
  });

  test('its tab selects the workspace of its address only when it comes to the front', async () => {
    writeSelectedWorkspace('p');
    const tab = await open('&thread=old', false);
    expect(readSelectedWorkspace()).toBe('p');
    act(() => tab.setActive(true));
    await settle();
    expect([readSelectedWorkspace(), tab.href]).toEqual(['o', '/ask?org=o&thread=old']);
  });

  test('a conversation that is deleted during its answer stays deleted', async () => {
    serve(route('DELETE', '/threads/old'), undefined);
    const tab = await open('&thread=old');
    const stream = await ask();
    await press('Conversation history');
    await press('Delete conversation');
    serve(route('GET', '/threads'), { threads: [] });
    await press('Delete');
    await stream.send(META, { ...DONE, thread: thread('old') } as AskStreamEvent);
    expect([tab.href, shows('Twelve a seat.'), shows('About old')]).toEqual(['/ask?org=o', false, false]);
  });
});

describe('opening', () => {
  test('settings that fail to load don’t say that Ardix is off, and can be tried again', async () => {
    serve(route('GET', '/settings'), new Error('Not now'));
    await open();
    expect([alerts(), box().placeholder, box().disabled]).toEqual([['Not nowTry again'], 'Ask anything…', true]);
    expect(screen.getByRole('button', { name: 'Settings' }).matches(':disabled')).toBe(true);
    serve(route('GET', '/settings'), response({ enabled: false }));
    await press('Try again');
    expect([alerts(), box().placeholder]).toEqual([[], 'Ardix is turned off for this workspace']);
  });

  test('a conversation that is gone leaves the error and an empty one', async () => {
    serve(route('GET', '/threads/old'), new Error('It is gone.'));
    const tab = await open('&thread=old');
    expect([shows('It is gone.'), tab.href]).toEqual([true, '/ask?org=o&thread=old']);
    expect((await ask()).request.threadId).toBe(null);
  });

  test('a conversation that arrives after another was chosen is dropped', async () => {
    const slow = serveLater(route('GET', '/threads/old'));
    await open('&thread=old');
    await press('Conversation history');
    await press('New ask');
    await slow.answer({ thread: thread('old'), messages: [answer('Said before.')] });
    expect([shows('Said before.'), document.activeElement]).toEqual([false, box()]);
  });

  test('only the screen on view takes a context, and nobody takes it after that', async () => {
    const tab = await open('', false);
    act(() => setArdixContext(CONTEXT));
    expect([shows(CONTEXT.title), takeArdixContext()]).toEqual([false, CONTEXT]);
    sessionStorage.setItem('ardix-ask-context', '{"title":1,"snippet":"Broken"}');
    act(() => tab.setActive(true));
    expect([shows('Broken'), sessionStorage.length]).toEqual([false, 0]);
    act(() => setArdixContext(CONTEXT));
    expect([shows(CONTEXT.title), takeArdixContext()]).toEqual([true, null]);
  });
});

describe('an answer', () => {
  const HREFS = ['/issues/1', 'https://example.com/a', 'javascript:alert(1)', '//example.com', 'httpx', null];
  const linksIn = (element: HTMLElement) => [...element.querySelectorAll('a')].map((link) => link.getAttribute('href'));

  test('has links only for web addresses and paths of the app, in the receipt as in the digest', async () => {
    const items = HREFS.map((href) => ({ label: 'Issue', title: 'One', href }));
    serve(route('GET', '/digest'), { summary: '', highlights: items.slice(2), needsYou: items.slice(0, 2) });
    serveOld({
      citations: [2, 9, 1],
      sources: HREFS.map((href, index) => source(index + 1, href)),
      receipt: { outcome: 'fallback', latencyMs: 1234, scopes: [], privateRoomsExcluded: 1, tools: [] },
    });
    await open('&thread=old');
    expect(linksIn(screen.getByRole('article'))).toEqual([HREFS[1], HREFS[0]]);
    await press('Why this answer?');
    expect(linksIn(screen.getByRole('dialog'))).toEqual(HREFS.slice(0, 2));
    expect(screen.getByRole('dialog').textContent).toMatch(/Fallback1\.2s.*6 gathered.*1 private session result was/);
    fireEvent.keyDown(window, { key: 'Escape' });
    await press('Conversation history');
    await press('New ask');
    expect(linksIn(screen.getByRole('region', { name: 'Daily digest' }))).toEqual(HREFS.slice(0, 2));
  });

  test('loses a rating that wasn’t saved, and keeps a correction that wasn’t', async () => {
    const feedback = route('POST', '/messages/answer/feedback');
    serveOld({ feedback: 'up' });
    serve(feedback, new Error('Not now'));
    await open('&thread=old');
    await press('Not helpful');
    expect(screen.getByRole('button', { pressed: true }).getAttribute('aria-label')).toBe('Helpful');

    await press('Correct this');
    type('Correction', ' Ten a seat. ');
    await press('Save correction');
    expect([dialog().getByRole('alert').textContent, typed('Correction')]).toEqual(['Not now', ' Ten a seat. ']);
    const saved = serve(feedback, { memoryId: 'm' });
    await press('Save correction');
    expect(saved).toHaveBeenCalledWith({ rating: 'correction', correction: 'Ten a seat.' });
    expect([screen.queryByRole('dialog'), alerts(), shows(/saved to the team brain/)]).toEqual([null, [], true]);
  });
});

describe('the settings', () => {
  test('are saved together, a refusal keeps the draft, and the screen follows', async () => {
    serve(route('GET', '/audit'), { rows: [] });
    const refused = serve(route('PATCH', '/settings'), new Error('Out of bounds.'));
    await open();
    await press('Settings');
    await press('Limits', 'tab');
    type('Sources per answer', '');
    type('Daily question cap per member', '50');
    expect([shows('2/50 today'), typed('Sources per answer')]).toEqual([true, '']);
    await press('Save');
    // The others are left to whoever changes them meanwhile.
    const editedFrom = { maxSources: expect.any(String), dailyLimitOverride: expect.any(String) };
    expect(refused).toHaveBeenCalledWith({ maxSources: 0, dailyLimitOverride: 50, editedFrom });
    expect([alerts(), typed('Daily question cap per member')]).toEqual([['Out of bounds.'], '50']);

    serve(route('PATCH', '/settings'), response({ dailyLimitOverride: 50 }));
    await press('Save');
    expect([shows('Saved'), shows('48 left today'), typed('Sources per answer')]).toEqual([true, true, '8']);
    type('Audit retention', '30');
    expect(shows('Saved')).toBe(false);
  });

  test('are only shown to somebody who has lost the right to change them', async () => {
    serve(route('GET', '/settings'), response({}, { canManage: false }));
    await open();
    await press('Settings');
    expect(screen.getAllByRole<HTMLButtonElement>('switch').every(({ disabled }) => disabled)).toBe(true);
    expect([shows('Save'), shows('Audit'), requests.some(([asked]) => asked.endsWith('/audit'))]).not.toContain(true);
  });
});

test('the note on the missing key stays away once it is closed', async () => {
  serve(route('GET', '/settings'), response({}, { modelConfigured: false }));
  await open();
  expect(shows(/answer key isn't set/)).toBe(true);
  await press("Don't show this again");
  cleanup();
  await open();
  expect(shows(/answer key isn't set/)).toBe(false);
  localStorage.clear();
});
