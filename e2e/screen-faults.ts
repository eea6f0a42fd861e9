/** What keeps people from using the screen on view: with a screen reader, with weak eyes or without a mouse. */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { atRest } from './screens';

const AXE = createRequire(import.meta.url).resolve('axe-core/axe.min.js');

/** So that a page isn't taken to be at rest before the last of its answers is in. */
const COUNT_REQUESTS = `{
  window.requestsUnderWay = 0;
  const counted = (owner, name) => {
    const real = owner[name];
    owner[name] = function (...args) {
      requestsUnderWay++;
      return real.apply(this, args).finally(() => requestsUnderWay--);
    };
  };
  counted(window, 'fetch');
  for (const name of ['json', 'text', 'blob']) counted(Response.prototype, name);
}`;

/** From the page's next load on. */
export async function installProbes(page: Page): Promise<void> {
  await page.addInitScript(COUNT_REQUESTS);
  for (const path of [AXE, join(import.meta.dirname, 'keyboard-probe.js')])
    await page.addInitScript(readFileSync(path, 'utf8'));
}

/** A part of the window, as axe takes it. */
export type Part = { include: string } | { exclude: string };

/** Only rules that nobody asks for here would read the styles and media again that `preload` fetches. */
const seriousFindings = (page: Page, part: Part, options: object) =>
  page.evaluate<
    string[]
  >(`axe.run(${JSON.stringify(part)}, ${JSON.stringify({ resultTypes: ['violations'], preload: false, ...options })})
    .then(({ violations }) => violations
      .filter(({ impact }) => impact === 'serious' || impact === 'critical')
      .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => [id, html, failureSummary].join(' | '))))`);

/** A poll may change the page in the middle of a check. What is really wrong is found again. */
async function lasting(page: Page, check: () => Promise<string[]>): Promise<string[]> {
  let faults = await check();
  for (let again = 0; again < 2 && faults.length > 0; again++) faults = await atRest(page).then(check);
  return faults;
}

/** By all rules in the theme on view, then by those about colours in the other one, which stays. */
export async function axeFaults(page: Page, part: Part): Promise<string[]> {
  const wasDark = (await page.locator('html.dark').count()) > 0;
  const faults = await lasting(page, () => seriousFindings(page, part, {}));
  await page.emulateMedia({ colorScheme: wasDark ? 'light' : 'dark' });
  await page.locator(wasDark ? 'html:not(.dark)' : 'html.dark').waitFor();
  await atRest(page);
  const runOnly = ['color-contrast', 'link-in-text-block'];
  return [...faults, ...(await lasting(page, () => seriousFindings(page, part, { runOnly })))];
}

async function walk(page: Page, area: string): Promise<string[]> {
  await page.evaluate(`keyboardProbe.begin(${JSON.stringify(area)})`);
  for (let key: string | null = 'Tab'; key; key = await page.evaluate<string | null>('keyboardProbe.next()')) {
    await page.keyboard.press(key);
    if (key !== 'Tab') await page.keyboard.press('Tab');
  }
  return page.evaluate<string[]>('keyboardProbe.faults()');
}

/** Goes with Tab through an area: unless one is named, through the open dialog or else the page. */
export const keyboardFaults = (page: Page, area = '') => lasting(page, () => walk(page, area));

const LAYER = ':is([role=dialog], [role=menu], .fixed > aside):not([data-state=closed], [inert] *, [role=dialog] *)';

/** Presses Enter on one control after the other, checks the dialog or menu that this opens, and leaves it by Escape. */
export async function layerFaults(page: Page, [first, ...further]: string[]): Promise<string[]> {
  const named = (name = '') => ({ name: new RegExp(`^${name}`) });
  const opener = (await page.getByRole('button', named(first)).first().elementHandle())!;
  const layer = page.locator(LAYER);
  await opener.press('Enter');
  for (const name of further) {
    await atRest(page);
    const roles = ['button', 'menuitem', 'menuitemcheckbox', 'tab'] as const;
    const controls = roles.map((role) => layer.getByRole(role, named(name)));
    await controls
      .reduce((one, other) => one.or(other))
      .first()
      .press('Enter');
    await atRest(page);
  }
  await layer.waitFor();
  await atRest(page);
  const faults = (await page.locator(`${LAYER}:focus-within`).count()) ? [] : ['It does not take the focus'];
  faults.push(...(await axeFaults(page, { include: LAYER })), ...(await keyboardFaults(page, LAYER)));
  await page.keyboard.press('Escape');
  await layer.waitFor({ state: 'detached' });
  await atRest(page);
  const isBack = await opener.evaluate((button) => button.matches(':focus'));
  return [...faults, ...(isBack ? [] : ['The focus does not return'])].map(
    (fault) => `${[first, ...further].join(' › ')}: ${fault}`,
  );
}
