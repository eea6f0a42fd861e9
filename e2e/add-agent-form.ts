import type { DesktopApp } from './desktop-app';

/** Fills in the open form for a new agent, which works in the folder "project" of the app's home. */
export async function addAgent(app: DesktopApp, name: string, harness: string) {
  const page = await app.page();
  const form = page.locator('form', { hasText: 'Harness' });
  await form.getByLabel('Name', { exact: true }).fill(name);
  await form.getByLabel('Harness').selectOption({ label: harness });
  await form.getByRole('button', { name: 'Folder on machine' }).click();
  if (!(await form.getByLabel('Folder', { exact: true }).inputValue())) {
    await form.getByRole('button', { name: 'Browse' }).click();
    const dialog = page.getByRole('dialog');
    await dialog.getByText('project').dblclick();
    await dialog.getByRole('button', { name: 'Choose this folder' }).click();
  }
  await form.getByRole('button', { name: 'Add agent' }).click();
  await form.waitFor({ state: 'detached' });
  // What is typed before the page has turned to the agent's chat goes elsewhere.
  await page
    .getByPlaceholder(new RegExp(`^(Ask anything|Message ${name}…)`))
    .first()
    .waitFor();
}
