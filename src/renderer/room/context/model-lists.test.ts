// @vitest-environment jsdom
import { afterEach, expect, test, vi } from 'vitest';
import { getCachedModels, setCachedModels } from './model-lists';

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
