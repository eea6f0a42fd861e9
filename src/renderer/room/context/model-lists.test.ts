// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { askInTurn, getCachedModels, setCachedModels } from './model-lists';

afterEach(() => vi.useRealTimers());

test('a list is good for ten minutes, over a reload too', async () => {
  vi.useFakeTimers({ now: 0 });
  const models = [{ id: 'm', displayName: 'M' }];
  setCachedModels('room', models);
  setCachedModels('room', []);
  vi.setSystemTime(9 * 60_000);
  vi.resetModules();
  const reloaded = await import('./model-lists');
  for (const read of [getCachedModels, reloaded.getCachedModels]) expect(read('room')).toEqual(models);
  vi.setSystemTime(10 * 60_000);
  for (const read of [getCachedModels, reloaded.getCachedModels]) expect(read('room')).toBeNull();
});

test('three machines that don’t answer keep others waiting only until somebody leaves one of their agents', async () => {
  const asked: string[] = [];
  const ask = (name: string, answer: Promise<unknown> = new Promise(() => {})) =>
    askInTurn(() => {
      asked.push(name);
      return answer;
    });
  const [leaveFirst] = ['a', 'b', 'c'].map((name) => ask(name));
  const leaveUnheard = ask('never asked');
  ask('d', Promise.resolve());
  ask('e', Promise.resolve());
  leaveUnheard();
  expect(asked).toEqual(['a', 'b', 'c']);
  leaveFirst!();
  await vi.waitFor(() => expect(asked).toEqual(['a', 'b', 'c', 'd', 'e']));
});
