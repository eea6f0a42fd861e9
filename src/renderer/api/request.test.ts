// @vitest-environment jsdom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { installDesktop } from '../testing/desktop';

installDesktop();
const { apiJson, PLAN_LIMIT_EVENT } = await import('./request');
const { giveUpRequests } = await import('./request-ids');
const { setTokenGetter } = await import('./token');
const { REQUEST_ID } = await import('../../common/request-id');
const { fetchMachineDirs, fetchMachineRuns } = await import('./machines');
const { fetchSwarm } = await import('./swarms');
const { deleteOrg } = await import('./orgs');
const { uploadRoomFile } = await import('./room-files');
const { noteServer } = await import('../lib/no-answer');

const answers = vi.fn<typeof fetch>();
vi.stubGlobal('fetch', answers);
const notices: unknown[] = [];
window.addEventListener(PLAN_LIMIT_EVENT, (event) => notices.push((event as CustomEvent).detail));

beforeEach(() => {
  answers.mockReset();
  notices.length = 0;
  setTokenGetter(async () => 'token');
});

describe('a server that hangs', () => {
  const hangs = (_: unknown, init?: RequestInit) =>
    new Promise<Response>((_, fail) => init?.signal?.addEventListener('abort', () => fail(init.signal!.reason)));

  it('is starting until it has answered once', async () => {
    vi.useFakeTimers();
    answers.mockImplementation(hangs as typeof fetch);
    const told = async () => {
      const asked = fetchMachineRuns('m1').catch((error: Error) => error.message);
      await vi.advanceTimersByTimeAsync(20_000);
      return asked;
    };
    noteServer(true);
    expect(await told()).toMatch(/^The server is still starting/);
    answers.mockResolvedValueOnce(new Response('{"runs":[]}'));
    await fetchMachineRuns('m1');
    expect(await told()).toBe('The server doesn’t answer.');
    vi.useRealTimers();
  });

  it('is given up where only its records are read, and nowhere else', async () => {
    vi.useFakeTimers();
    answers.mockImplementation(hangs as typeof fetch);
    const outcomes: Record<string, string> = {};
    const ask = (name: string, asked: Promise<unknown>) =>
      void asked.catch((error: Error) => {
        outcomes[name] = error.message;
      });
    ask('records', fetchMachineRuns('m1'));
    ask('folders of a machine', fetchMachineDirs('m1'));
    ask('change', deleteOrg('a', 'Team'));
    await vi.advanceTimersByTimeAsync(14_000);
    expect(outcomes).toEqual({});
    await vi.advanceTimersByTimeAsync(100_000);
    expect(outcomes).toEqual({ records: 'The server doesn’t answer.' });
    vi.useRealTimers();
  });
});

describe('a refused request', () => {
  it.each([
    ['the sentence of the server', 403, '{"error":"Not yours."}', 'Not yours.', null],
    ['an empty sentence', 400, '{"error":""}', 'Fallback', null],
    ['a failure that is no sentence', 502, '{"error":{"reason":"x"}}', 'Fallback', null],
    ['a body that is not JSON', 500, '<html>', 'Fallback', null],
    ['a plan limit', 402, '{"error":"Too many rooms.","code":"plan_limit"}', 'Too many rooms.', 'Too many rooms.'],
    ['a rate limit without a body', 429, '', 'Fallback', 'Too many requests'],
    ['a rate limit by its code', 400, '{"code":"rate_limit"}', 'Fallback', 'Plan limit reached'],
  ])('%s', async (_name, status, body, message, notice) => {
    answers.mockResolvedValue(new Response(body, { status }));
    await expect(apiJson('/x', { fallback: 'Fallback' })).rejects.toThrow(message);
    expect(notices.map((detail) => (detail as { message: string }).message)).toEqual(notice ? [notice] : []);
  });

  it('has one text where the caller names it, unless the server serves nobody', async () => {
    const ask = async (status: number) => {
      answers.mockResolvedValue(new Response('{"error":"Its data are missing."}', { status }));
      return apiJson('/x', { failure: 'fixed', fallback: 'Failed' }).catch((error: Error) => error.message);
    };
    expect([await ask(403), await ask(503)]).toEqual(['Failed', 'Its data are missing.']);
  });

  it('never reads as no runs, nor does a lost connection', async () => {
    answers.mockResolvedValueOnce(new Response('', { status: 500 }));
    await expect(fetchMachineRuns('m1')).rejects.toThrow('Failed to load what is running');
    answers.mockRejectedValueOnce(new TypeError('Failed to fetch'));
    await expect(fetchMachineRuns('m1')).rejects.toThrow('Failed to fetch');
    // A proxy has cut it off.
    for (const ask of [fetchMachineRuns, fetchSwarm]) {
      answers.mockResolvedValueOnce(new Response('{"runs":['));
      await expect(ask('m1')).rejects.toThrow('Failed to fetch');
    }
  });
});

it('announces JSON only where something is sent, and reads nothing from an empty answer', async () => {
  answers.mockImplementation(async () => new Response(null, { status: 204 }));
  expect(await apiJson('/x')).toBeUndefined();
  await deleteOrg('team/1', 'Team');
  const [[, plain], [address, withBody]] = answers.mock.calls as [[string, RequestInit], [string, RequestInit]];
  expect(plain.headers).toEqual({ Authorization: 'Bearer token' });
  // The browser may send a change twice.
  expect(withBody.headers).toHaveProperty(REQUEST_ID);
  expect(address).toMatch(/\/api\/orgs\/team%2F1$/);
  expect(withBody).toMatchObject({ method: 'DELETE', body: '{"confirm":"Team"}' });
  expect(withBody.headers).toMatchObject({ 'Content-Type': 'application/json' });
});

it('makes the same thing under the same id until there is an answer, and then another one', async () => {
  const ids: string[] = [];
  const outcomes = [new TypeError('Failed to fetch'), new Response('', { status: 502 }), new Response('{}'), null];
  answers.mockImplementation(async (_, init) => {
    ids.push(new Headers(init?.headers).get(REQUEST_ID)!);
    const outcome = outcomes.shift();
    if (outcome instanceof Error) throw outcome;
    return outcome ?? new Response('{}');
  });
  const ask = (name: string) => apiJson('/things', { method: 'POST', body: { name }, once: true }).catch(() => {});
  for (const name of ['One', 'One', 'One', 'One']) await ask(name);
  expect(ids.map((id) => ids.indexOf(id))).toEqual([0, 0, 0, 3]);

  // One letter is another in a long text.
  outcomes.push(new TypeError('Failed to fetch'));
  const long = 'a'.repeat(90_000);
  for (const letter of ['b', 'c']) await ask(long + letter + long);
  expect(ids[5]).not.toBe(ids[4]);

  // The line is lost within the answer.
  outcomes.push(new Response('{"id":'));
  for (const _ of [1, 2]) await ask('Cut');
  expect(ids[7]).toBe(ids[6]);

  // The text was emptied meanwhile, and the same words are written anew.
  outcomes.push(new TypeError('Failed to fetch'), new Response('{}'));
  await ask('Continue');
  giveUpRequests('/things');
  await ask('Continue');
  expect(ids[9]).not.toBe(ids[8]);

  // What is sent again by itself, such as a file.
  vi.useFakeTimers();
  outcomes.push(new TypeError('Failed to fetch'), new Response('{"attachment":{}}'));
  const uploaded = uploadRoomFile('r', new File(['a'], 'a.txt'));
  await vi.waitFor(() => expect(ids).toHaveLength(11));
  await vi.advanceTimersByTimeAsync(5000);
  await uploaded;
  vi.useRealTimers();
  expect(ids[11]).toBe(ids[10]);

  // What may be done again is, once the first one was seen.
  outcomes.push(new TypeError('Failed to fetch'), new TypeError('Failed to fetch'));
  for (const after of ['run 1', 'run 1', 'run 2']) {
    await apiJson('/run', { method: 'POST', body: {}, once: { after } }).catch(() => {});
  }
  expect(ids.slice(-3).map((id) => ids.indexOf(id))).toEqual([12, 12, 14]);
});
