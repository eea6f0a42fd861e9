/** What the agent panel's tests and bench do with it. */
import type { Page } from 'playwright-core';

export const panelOf = (page: Page) => page.getByRole('complementary', { name: 'Agent panel' });

export async function openPanelTab(page: Page, name: string): Promise<void> {
  const opener = page.getByRole('button', { name: 'Open panel' });
  // A page that is still opening has neither.
  await panelOf(page).or(opener).first().waitFor();
  if ((await panelOf(page).count()) === 0) await opener.click();
  await panelOf(page).getByRole('tab', { name }).click();
}

/** The terminal on view. */
export const terminalOf = (page: Page) => panelOf(page).locator('.xterm:visible');

export const terminalShows = (page: Page, text: string | RegExp) =>
  terminalOf(page).locator('.xterm-rows').filter({ hasText: text }).waitFor();

export async function typeLine(page: Page, line: string): Promise<void> {
  await terminalOf(page).click();
  await page.keyboard.insertText(line);
  await page.keyboard.press('Enter');
}
