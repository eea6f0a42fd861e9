import { existsSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { createAccount, type DesktopApp, signIn, startDesktopApp } from './desktop-app';

let app: DesktopApp;
beforeAll(async () => {
  // Broken files of an earlier run must not keep the app from starting.
  app = await startDesktopApp({
    prepareUserData: (file) => {
      for (const name of ['settings.json', 'auth.json', 'window.json', 'windows.json'])
        writeFileSync(file(name), '{"half');
    },
  });
});
afterAll(() => app?.close());

it('refuses a link that nobody asked for, then signs in through the browser and remembers it', async () => {
  const page = await app.page();
  await page.getByText('Welcome to Nuvra').waitFor();
  await app.startAgain(`nuvra://auth?code=stolen&state=${'0'.repeat(32)}`);
  await page.getByText('That sign-in link has expired. Try signing in again.').waitFor();

  await signIn(app, { email: 'owner@example.com', name: 'Owner' }, createAccount);
  const signInFile = join(app.home, 'app', 'auth.json');
  expect(statSync(signInFile).mode & 0o777).toBe(0o600);

  await app.restartServer();
  await app.restart();
  const again = await app.page();
  await again.getByText('owner@example.com').first().waitFor();

  await again.getByRole('button', { name: 'Account menu' }).click();
  await again.getByRole('menuitem', { name: 'Sign out' }).click();
  await again.getByText('Welcome to Nuvra').waitFor();
  await expect.poll(() => existsSync(signInFile)).toBe(false);
});

it('gives every one of twenty windows its bridge', async () => {
  const page = await app.page();
  await page.evaluate(async () => {
    const { ploveDesktop } = globalThis as unknown as { ploveDesktop: { openWindow(path?: string): Promise<void> } };
    for (let i = 0; i < 20; i += 1) await ploveDesktop.openWindow('/machines');
  });
  await expect.poll(() => app.pages().length).toBe(21);
  for (const each of app.pages()) {
    await each.getByText('Welcome to Nuvra').waitFor();
    expect(await each.evaluate(() => 'ploveDesktop' in globalThis)).toBe(true);
  }
});
