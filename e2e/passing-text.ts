import type { Page } from 'playwright-core';

/** Does that, and waits until the page has said the text. Watched from inside: it may be gone before the next look. */
export async function untilSaid(page: Page, text: string, act: () => Promise<unknown>): Promise<void> {
  await page.evaluate(`void (window.hasSaid = new Promise((said) => {
    new MutationObserver(() => document.body.textContent.includes(${JSON.stringify(text)}) && said())
      .observe(document.body, { subtree: true, childList: true, characterData: true });
  }))`);
  await act();
  await page.evaluate('hasSaid');
}
