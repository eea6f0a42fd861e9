import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { wavOf } from '../src/server/dictation/wav';
import { canRecogniseLocally, goForward } from '../test/recorded-speech';
import { hum } from '../test/stub-transcription';
import { callAsPerson } from './agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from './desktop-app';

// The recording plays in a loop, so words that a busy computer garbles come again.
describe.skipIf(!canRecogniseLocally)('with a recorded voice as the microphone', () => {
  let folder: string;
  let app: DesktopApp;
  let page: Page;
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'nuvra-voice-'));
    const microphone = join(folder, 'voice.wav');
    writeFileSync(microphone, wavOf(Buffer.concat([goForward(), hum(1000)])));
    const args = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture=${microphone}`;
    app = await startDesktopApp({ env: { NUVRA_BROWSER_ARGS: `--remote-debugging-port=0 ${args}` } });
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    page = await app.page();
  });
  afterAll(async () => {
    await app?.close();
    rmSync(folder, { recursive: true, force: true });
  });

  test('holding Alt in a dialog’s field writes at the caret, and Escape takes the words back', async () => {
    await page.getByRole('complementary').getByRole('button').first().click();
    await page.getByText('New team').click();
    const field = page.getByLabel('Team name');
    await field.fill('A B');
    await field.press('ArrowLeft');
    await page.keyboard.down('Alt');
    await page.getByText('Listening · release Alt').waitFor();
    await expect.poll(() => field.inputValue()).toMatch(/^A .*go forward.*B$/);
    await page.keyboard.press('Escape');
    await page.keyboard.up('Alt');
    await expect.poll(() => field.inputValue()).toBe('A B');
  });

  test('“Send” in the recording bar sends what was said', async () => {
    const room = await callAsPerson(app, 'POST', '/rooms', { name: 'Session' });
    let received = '';
    page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => (received += payload)));
    await showPage(page, `/room/${room.id}`);
    await page.getByRole('button', { name: 'Voice typing' }).click();
    await expect.poll(() => received.includes('go forward')).toBe(true);
    const bar = page.getByRole('group', { name: 'Voice typing' });
    await bar.getByRole('button', { name: 'Send' }).click();
    await bar.waitFor({ state: 'detached' });
    await page.locator('main p:not([contenteditable] *)', { hasText: 'go forward' }).first().waitFor();
  });

  test('what was said when the application is killed stands in the composer at its next start', async () => {
    const room = await callAsPerson(app, 'POST', '/rooms', { name: 'Another session' });
    await showPage(page, `/room/${room.id}`);
    await page.getByRole('button', { name: 'Voice typing' }).click();
    await expect.poll(() => readFileSync(join(app.home, 'app', 'unsent.json'), 'utf8')).toContain('go forward');
    await app.crash();
    page = await app.page();
    await showPage(page, `/room/${room.id}`);
    await page.locator('[contenteditable]', { hasText: 'go forward' }).waitFor();
  });
});
