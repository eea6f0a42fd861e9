import { chmodSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makeRemote, makeRepo, read, runGit, writeFiles } from '../src/main/worker/testing/git-fixture';
import { type DesktopApp, signIn, startDesktopApp } from './desktop-app';

let app: DesktopApp;
beforeAll(async () => {
  app = await startDesktopApp({
    prepare: (home) => {
      writeFiles(home, {
        '.gitconfig': `[user]
	name = Owner
	email = owner@example.com
[init]
	defaultBranch = main
[url "file://${home}/remotes/"]
	insteadOf = https://github.com/
`,
        '.profile': `PATH="${home}/bin:$PATH"\n`,
        // Only asked for its version: nobody gives these agents work.
        'bin/codex': '#!/bin/sh\necho 1.2.3\n',
      });
      chmodSync(join(home, 'bin', 'codex'), 0o755);
      mkdirSync(join(home, 'fresh'));
      vi.stubEnv('HOME', home);
      makeRemote(home, 'acme/widget', makeRepo(join(home, 'start'), { 'README.md': 'Widget\n' }));
      vi.unstubAllEnvs();
    },
  });
});
afterAll(() => app?.close());

async function openForm(page: Page, name: string) {
  const form = page.locator('form', { hasText: 'Harness' });
  await form.getByLabel('Name', { exact: true }).fill(name);
  await form.getByLabel('Harness').selectOption({ label: 'Codex' });
  // The machine that has the tool is chosen without a click.
  await form.getByRole('radio', { checked: true }).waitFor({ state: 'attached' });
  return form;
}

it('adds an agent in a fresh folder of this computer, and one on a repository that it clones there', async () => {
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  const page = await app.page();
  await page.getByRole('button', { name: 'New session' }).first().click();
  await page.getByLabel('Session name').fill('Widgets');
  await page.getByRole('button', { name: 'Create session' }).click();

  let form = await openForm(page, 'Scout');
  await form.getByLabel('Name', { exact: true }).press('Enter');
  const refusal = await form.getByText('Pick a GitHub repository from the list').boundingBox();
  expect(refusal!.y + refusal!.height).toBeLessThan(await page.evaluate<number>('innerHeight'));
  await form.getByRole('button', { name: 'Folder on machine' }).click();
  await form.getByRole('button', { name: 'Add agent' }).click();
  await form.getByText('Pick the folder this agent should work in').waitFor();
  await form.getByRole('button', { name: 'Browse' }).click();
  const dialog = page.getByRole('dialog', { name: 'Choose a folder on' });
  await dialog.getByRole('button', { name: 'fresh' }).click();
  await dialog.getByText('No folders here.').waitFor();
  await dialog.getByRole('button', { name: 'Choose this folder' }).click();
  await form.getByRole('alert').waitFor({ state: 'detached' });
  await form.getByRole('button', { name: 'Add agent' }).click();
  await form.waitFor({ state: 'detached' });

  await page.getByRole('button', { name: 'Add agent' }).first().click();
  form = await openForm(page, 'Patch');
  // Somebody has tidied up since.
  rmSync(join(app.home, 'fresh'), { recursive: true });
  await form.getByRole('button', { name: 'Browse' }).click();
  await dialog.getByText('fresh is no longer there').waitFor();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await form.getByRole('button', { name: 'GitHub repo' }).click();
  await form.getByRole('button', { name: 'Choose a repository…' }).click();
  await page.getByPlaceholder('Search or paste GitHub URL').fill('https://github.com/acme/widget.git');
  await page.getByRole('option', { name: 'acme/widget' }).click();
  await form.getByRole('button', { name: 'Add agent' }).click();
  await form.waitFor({ state: 'detached' });
  await page.getByText('Scout').first().waitFor();
  await page.getByText('Patch').first().waitFor();

  // The second one has a checkout and a branch of its own.
  const work = join(app.home, 'nuvra-work');
  const checkout = join(work, readdirSync(work).find((name) => name.startsWith('widget-'))!);
  expect(read(checkout, 'README.md')).toBe('Widget\n');
  expect(runGit(checkout, 'branch', '--show-current')).toMatch(/^nuvra\//);
});
