import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../test/remove-folder';
import { createUnsentTexts } from './unsent-texts';
import { userFiles } from './user-files';

test('a page that starts gets what its own window and closed ones have left, never what another writes in', () => {
  const unsent = createUnsentTexts({ readJson: () => null, settingsPath: () => '' } as never);
  for (const window of ['own', 'other', 'closed']) unsent.keep(window, `u1:${window}`, '{}');
  const places = (window: string) => unsent.leftIn(window, ['own', 'other']).map(([place]) => place);
  expect([places('own'), places('other')]).toEqual([['u1:own', 'u1:closed'], ['u1:other']]);
});

test('what a killed application has left waits for the first page, however late that is, and goes after it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'nuvra-unsent-'));
  onTestFinished(() => removeFolder(folder));
  const files = userFiles(folder);
  const text = ['u1:doc', '{"half":1}'];
  files.writeJson('unsent.json', [text]);
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());

  const unsent = createUnsentTexts(files);
  vi.advanceTimersByTime(5 * 60_000);
  await unsent.store();
  expect(files.readJson('unsent.json')).toEqual([text]);
  expect(unsent.leftIn('first', ['first'])).toEqual([text]);
  vi.advanceTimersByTime(60_000);
  await unsent.store();
  expect([unsent.leftIn('first', ['first']), files.readJson('unsent.json')]).toEqual([[], null]);
});
