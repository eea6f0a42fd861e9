import { expect, it } from 'vitest';
import { findPage, PAGES } from '../src/renderer/navigation/pages';
import { showPage } from './desktop-app';
import { checkScreens, LAYERS, PLANNED, SIDEBAR } from './every-route';
import { axeFaults, keyboardFaults } from './screen-faults';
import { atRest } from './screens';

const names = PLANNED.map(({ name }) => name);
const { open, page, errors } = checkScreens(names.slice(names.indexOf('pulse')));

it('those are all routes', () => {
  const opened = PLANNED.map(({ href }) => findPage(href.split('?')[0]!));
  expect(PAGES.filter((route) => !route.redirect && !opened.includes(route))).toEqual([]);
  expect(opened).toContain(undefined);
  expect(names).toEqual(expect.arrayContaining(Object.keys(LAYERS)));
});

it.for(PAGES.filter(({ redirect }) => redirect))('$pattern leads on to $redirect', async ({ pattern, label }) => {
  // Without the query, the list of sessions would go on to the one used last.
  await showPage(page(), `${pattern}?all=1`);
  await page().locator('main').getByRole('heading', { name: label }).first().waitFor();
  await atRest(page());
  expect(errors.splice(0)).toEqual([]);
});

it('the sidebar suits screen readers and keys, and the arrows move through tabs and menus', async () => {
  await open('knowledge-overview');
  expect([...(await axeFaults(page(), { include: SIDEBAR })), ...(await keyboardFaults(page(), SIDEBAR))]).toEqual([]);

  await page().getByRole('tab', { name: 'Overview' }).press('ArrowRight');
  await page().keyboard.press('Enter');
  await page().getByRole('tab', { name: 'Workspace & repos', selected: true }).waitFor();

  await page().getByRole('button', { name: 'Account menu' }).press('Enter');
  await page().getByRole('menuitem', { name: 'Profile' }).and(page().locator(':focus')).waitFor();
  await page().keyboard.press('ArrowDown');
  await page().keyboard.press('Enter');
  await page().locator('main').getByRole('heading', { name: 'Machines' }).first().waitFor();
});
