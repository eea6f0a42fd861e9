/** What a person does on the screens, for the tests of each feature and for the story that goes through them all. */
import type { Locator, Page } from 'playwright-core';

const button = (name: string, within: Page | Locator) => within.getByRole('button', { name, exact: true });

/** In the settings, under "GitHub". */
export async function saveGithubToken(page: Page, token: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Personal access token' }).fill(token);
  await button('Save token', page).click();
}

/** In the marketplace of integrations. The dialog stays open if the server refuses. */
export async function addConnector(page: Page, { name, url, key }: Record<'name' | 'url' | 'key', string>) {
  await button('Add custom connector', page).click();
  await page.getByLabel('Name', { exact: true }).fill(name);
  await page.getByLabel('MCP URL').fill(url);
  await button('API key', page).click();
  await page.getByLabel('API key or bearer token').fill(key);
  await button('Connect & test', page).click();
}

/** On a tab of Knowledge that lists memories. */
export async function writeMemory(page: Page, title: string, content: string): Promise<void> {
  await button('New memory', page).click();
  await page.getByRole('dialog').getByLabel('Title').fill(title);
  await page.getByRole('dialog').getByLabel('Content').fill(content);
  await button('Save memory', page).click();
  await page.locator('[role=dialog]').waitFor({ state: 'detached' });
  await page.getByRole('article', { name: title, exact: true }).waitFor();
}

/** On the list of issues. */
export async function describeIssue(page: Page, title: string, description: string): Promise<void> {
  await button('New issue', page).click();
  await page.getByLabel('Issue title').fill(title);
  await page.getByLabel('Description').fill(description);
}

/** Files the issue that was described, to be started at once, and waits for its page. */
export async function createIssueAndRun(page: Page, title: string): Promise<void> {
  await button('Todo', page).click();
  await page.getByRole('menuitemradio', { name: 'Run now' }).click();
  await button('Create issue', page.getByRole('dialog')).click();
  await page.getByRole('heading', { name: title }).waitFor();
}

/** On the review of an issue's pull request. */
export async function mergePullRequest(page: Page): Promise<void> {
  await button('Merge', page).click();
  await button('Merge', page.getByRole('dialog')).click();
  await page.getByText('Merged with squash. The issue is now done.').waitFor();
  await page.locator('main header').getByText('Done', { exact: true }).waitFor();
}
