import type { Page } from 'playwright-core';

/** How many of those elements a change renders: React puts other props on an element each time it renders it. */
export async function renderedBy(page: Page, selector: string, change: () => Promise<unknown>): Promise<number> {
  const props = `[...document.querySelectorAll('${selector}')].map((node) => node[Object.keys(node).find((key) => key.startsWith('__reactProps'))])`;
  await page.waitForTimeout(1000);
  await page.evaluate(`void (window.before = new Set(${props}))`);
  await change();
  await page.waitForTimeout(500);
  return page.evaluate(`${props}.filter((now) => !now || !window.before.has(now)).length`);
}
