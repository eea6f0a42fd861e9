import { join } from 'node:path';
import { zipSync } from 'fflate';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { makeRepo } from '../src/main/worker/testing/git-fixture';
import { agentToolsBin, type StubModel, startStubModel } from '../test/agent-tools';
import { sampleSkill } from '../test/sample-skill';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { callAsPerson, openRoom, send, startAppWithTools } from './agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from './desktop-app';
import { addTeammate } from './teammate';

let bin: string | null;
let model: StubModel;
let github: StubGithub;
let app: DesktopApp;
let page: Page;

beforeAll(async () => {
  bin = await agentToolsBin();
  model = await startStubModel();
  github = await startStubGithub();
  github.createRepository('acme/tools', { ...sampleSkill('skills/browser/'), 'skills/browser/logo.png': 'x' });
  const env = { NUVRA_GITHUB_API: github.url, NUVRA_GITHUB_RAW: github.rawUrl };
  const prepare = (home: string) => void makeRepo(join(home, 'project'), { 'README.md': 'One\n' });
  app = await (bin ? startAppWithTools(bin, model.url, prepare, env) : startDesktopApp({ env }));
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  page = await app.page();
}, 600_000);
afterAll(async () => {
  await app?.close();
  github?.stop();
  model?.stop();
});

const button = (name: string) => page.getByRole('button', { name, exact: true });

/** Has the agent read a file of the skill page by page, as a model would, and gives the text that reached the model. */
async function readByAgent(file: string, lastWords: string): Promise<string> {
  let text = '';
  model.play(({ results }) => {
    const pages = results.map((result) => result.text.split(/\n\n\[More follows\. Call again with offset (\d+)\.\]/));
    const offset = pages.length === 0 ? '0' : pages.at(-1)![1];
    if (offset)
      return {
        mcp: 'plove_room',
        tool: 'plove_read_skill',
        args: { skill: 'playwright-cli', file, offset: Number(offset) },
      };
    text = pages.map(([content]) => content).join('');
    return lastWords;
  });
  await send(page, 'Follow the skill');
  await page.locator('main').getByText(lastWords).first().waitFor({ timeout: 120_000 });
  await expect.poll(() => page.getByRole('button', { name: /^Stop/ }).count()).toBe(0);
  return text;
}

test('a skill is imported, edited and attached, and an agent reads what is pinned', { timeout: 400_000 }, async ({
  skip,
}) => {
  await showPage(page, '/skills');
  await button('Import').click();
  await page.getByLabel('Repository or skill URL').fill('https://github.com/acme/tools');
  await button('Preview import').click();
  await page.getByRole('alert').getByText('there is one in “skills/browser”').waitFor();
  await page.getByLabel('Skill folder').fill('skills/browser');
  await button('Preview import').click();
  await page.getByText('logo.png is left out').waitFor();
  await button('Import skill').click();

  const count = Object.keys(sampleSkill()).length;
  await page.getByRole('tab', { name: `Contents · ${count}` }).click();
  await button('Add file').click();
  await page.getByLabel('Path of the new file').fill('references/team.md');
  await button('Add').click();
  await page.getByLabel('references/team.md content').fill('Close the browser afterwards.');
  await button('Save').click();
  const stored = async () => (await callAsPerson(app, 'GET', '/skills?mine=1')).skills[0];
  await expect.poll(stored).toMatchObject({ fileCount: count + 1 });

  if (!bin) skip('no registry to install the agent tools from');
  await openRoom(app, 'Browsing', [{ label: 'Reader', backend: 'claude-code' }]);
  const openMenu = async () => {
    await button('Add to prompt').click();
    await page.getByRole('menuitem', { name: 'Skills' }).click();
  };
  await openMenu();
  await page.getByRole('switch', { name: 'Attach playwright-cli' }).click();
  await page.getByText('Pinned v2').waitFor();
  await button('Close skills').click();

  const path = `/skills/${(await stored()).id}`;
  const { skill } = await callAsPerson(app, 'GET', path);
  const original = sampleSkill()['SKILL.md']!.toString();
  const edited = `${original}\nAnd one more rule.`;
  await callAsPerson(app, 'PATCH', path, {
    ...skill,
    files: skill.files.with(0, { path: 'SKILL.md', content: edited }),
  });
  expect((await readByAgent('SKILL.md', 'Read the pinned one.')).trim()).toBe(original.trim());

  await openMenu();
  await button('Update').click();
  await page.getByText('Pinned v3').waitFor();
  await button('Close skills').click();
  expect(await readByAgent('SKILL.md', 'Read the edited one.')).toBe(edited);
});

test('a teammate’s skill is found and read, and none of its HTML is drawn', async () => {
  const org = (await callAsPerson(app, 'POST', '/orgs', { name: 'Team' })).org.id;
  const teammate = addTeammate(app, 'Teammate');
  const { preview } = await teammate.call('POST', '/skills/import/github', {
    url: 'github.com/acme/tools',
    path: 'skills/browser',
  });
  const details = { name: 'Shared', visibility: 'public', categoryId: 'design' };
  const { skill } = await teammate.call('POST', '/skills/import/commit', { previewId: preview.id, ...details });
  const content = '## Steps\n\n<img src="x" id="smuggled"> [Run](javascript:alert(1))';
  await teammate.call('PATCH', `/skills/${skill.id}`, { ...details, files: [{ path: 'SKILL.md', content }] });

  await showPage(page, `/skills?org=${org}`);
  await page.getByRole('group', { name: 'Companies' }).getByRole('button', { name: 'acme' }).click();
  await page.getByRole('group', { name: 'Categories' }).getByRole('button', { name: 'Design' }).click();
  await expect.poll(() => page.locator('main h3').allTextContents()).toEqual(['Shared']);
  await page.getByRole('link', { name: 'Shared' }).click();
  await page.getByText('You can read this skill but not edit it.').waitFor();
  await page.getByRole('tab', { name: 'Contents · 1' }).click();
  await page.getByRole('heading', { name: 'Steps' }).waitFor();
  expect(await page.locator('#smuggled, a[href^=javascript], main textarea').or(button('Save')).count()).toBe(0);

  await button('Cancel').click();
  await button('Import').click();
  await button('Upload ZIP').click();
  const buffer = Buffer.from(zipSync(sampleSkill('browser/')));
  await page
    .getByRole('dialog')
    .locator('[type=file]')
    .setInputFiles({ name: 'browser.zip', mimeType: 'application/zip', buffer });
  await button('Preview import').click();
  await page.getByLabel('Visibility').selectOption('workspace');
  await button('Import skill').click();
  await page.getByRole('definition').getByText('Workspace').waitFor();
});
