import type { Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';

/** Find in page, as the bridge offers it, for a page that is built alone. */
export async function findIn(page: Page) {
  const [finder] = (await build({
    configFile: false,
    logLevel: 'warn',
    build: { write: false, lib: { entry: 'src/bridge/find.ts', formats: ['iife'], name: 'finding' } },
  })) as Rolldown.RolldownOutput[];
  await page.evaluate(`${finder!.output[0].code}; window.finder = finding.createFinder()`);
  return (text: string, findNext = false) =>
    page.evaluate(`window.finder.find('${text}', { forward: true, findNext: ${findNext} })`);
}
