/*
 * Plays one swarm through the app's own screens, against a played swarm and a stub GitHub. Both
 * tests share one app, page and swarm, so they depend on their order: the first launches the
 * swarm, steers it, approves its build and exports the result, and the second opens the 3-D view
 * of that same swarm and deletes it at the end. The 3-D steps alternate mouse actions with waits
 * on the scene's state, because a screen position holds only while the camera stands still.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unzipSync } from 'fflate';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type PlayedSwarm, startPlayedSwarm } from '../test/played-swarm';
import { type StubGithub, startStubGithub } from '../test/stub-github';
import { SWARM_GOAL, SWARM_REPOSITORY } from '../test/swarm-script';
import { writeToolWrappers } from '../test/tool-wrappers';
import { callAsPerson, onlineMachineId } from './agent-app';
import { type DesktopApp, signIn, startDesktopApp } from './desktop-app';
import { placeOf, SCENE, sceneDrawn, sceneReaches, watchScenes } from './swarm-scene';

const REPOSITORY = 'acme/shop';
/**
 * Twenty minutes, for the setup and for each test. A single wait on the page gets half of that.
 */
const LONG = { timeout: 1_200_000 };

let played: PlayedSwarm;
let github: StubGithub;
let app: DesktopApp;
let page: Page;

beforeAll(async () => {
  [played, github] = await Promise.all([startPlayedSwarm(), startStubGithub()]);
  github.createRepository(REPOSITORY, SWARM_REPOSITORY);
  const prepare = (home: string) => {
    played.install(join(home, 'bin'));
    writeToolWrappers(join(home, 'bin'), { github });
    // The folder goes in front of the existing PATH, so a login shell finds these tools before
    // installed ones of the same name.
    writeFileSync(join(home, '.profile'), `PATH="${join(home, 'bin')}:$PATH"\n`);
  };
  app = await startDesktopApp({ prepare, env: { NUVRA_GITHUB_API: github.url, IS_SANDBOX: '1' } });
  await signIn(app, { email: 'owner@example.com', name: 'Owner' });
  await callAsPerson(app, 'POST', '/workspace/github', { token: github.issueToken('owner') });
  await onlineMachineId(app);
  page = await app.page();
  // One wait may span a dozen cycles.
  page.setDefaultTimeout(600_000);
}, LONG.timeout);
afterAll(async () => {
  await app?.close();
  github?.stop();
  played?.stop();
});

/**
 * The default is read at each call, as `page` is unset until the setup has run. The match is
 * exact, so 'Delete' is not taken for 'Delete swarm'.
 */
const button = (name: string, within: Page | Locator = page) => within.getByRole('button', { name, exact: true });
const openTab = (name: string) => page.getByRole('tab', { name: new RegExp(`^${name}`) }).click();
const panel = () => page.getByRole('tabpanel');

async function closeDialog(): Promise<void> {
  await button('Close', page.getByRole('dialog')).click();
  // A dialog that is still closing would match the next search for a dialog.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
}

it('a swarm is launched, guided, given more money and approved, and leaves its report', LONG, async () => {
  await page.getByRole('navigation').getByText('Swarms').click();
  await button('Launch a swarm').click();
  await page.getByLabel('Goal').fill(SWARM_GOAL);
  // Before the menu, which takes the focus back to its button as it closes.
  await page.getByLabel('Budget (USD)').fill('1');
  await button('Research only (no repository)').click();
  await page.getByRole('menuitemradio', { name: REPOSITORY }).click();
  await page.getByRole('radiogroup', { name: 'Default agent' }).getByText('Claude Code', { exact: true }).click();
  await page
    .getByRole('radiogroup', { name: 'Run workers on' })
    .getByText(/running$/)
    .click();
  await button('Launch swarm').click();

  // The budget of $1 brings up this offer to double it. The test leaves the offer alone, posts its
  // directive, and then sets $50 in the settings instead.
  await button('Raise to $2.00').waitFor();
  await page.getByLabel('Post to the board').fill('Mind the cache.');
  await button('Post').click();
  await page.getByRole('article').getByText('Mind the cache.').waitFor();
  await button('Swarm settings').click();
  await page.getByLabel('Budget (USD)').fill('50');
  await button('Save').click();

  await button('Approve build').waitFor();
  await openTab('Ledger');
  // The post has reached the swarm's ledger, not just its board.
  await panel().getByText('Asked for: Mind the cache.').waitFor();
  await openTab('Hypotheses');
  await panel().getByText('The cause is the price lookup').click();
  await panel().getByText('I measured it again.').waitFor();
  await button('Approve build').click();

  await button('Read the report').click();
  // Not by the mouse: the page is still gliding to the list.
  await panel()
    .getByRole('button', { name: /^report\.md/ })
    .dispatchEvent('click');
  await page.getByRole('dialog').getByRole('heading', { name: 'What was built' }).waitFor();
  await closeDialog();
  expect(github.pulls).toHaveLength(1);

  await openTab('Agents');
  await panel().getByText('@merger').click();
  await page.getByRole('dialog').getByText('git fetch -q origin').first().waitFor();
  await closeDialog();

  // The wait is set up before the click, or a quick download could begin before anyone listens.
  const [download] = await Promise.all([page.waitForEvent('download'), button('Export').click()]);
  expect(download.suggestedFilename()).toMatch(/checkout.*\.zip$/i);
  // The result is keyed by path, so its keys are the archive's file list.
  const entries = Object.keys(unzipSync(readFileSync(await download.path())));
  expect(entries).toContainEqual(expect.stringMatching(/report\.md$/));
});

type Point = { x: number; y: number };

async function drag(from: Point, to: Point): Promise<void> {
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y);
  await page.mouse.up();
}

/**
 * Source text to be evaluated in the page, where the scene lives, and not objects of the test.
 */
const CAMERA = `${SCENE}.camera`;
const CRITICS = `${SCENE}.scene.getObjectByName('floor:critic').parent`;
/** No frame is asked for. */
const atRest = () => sceneReaches(page, `${SCENE}.internal.frames === 0`);

it('its team can be pulled apart, orbited and replayed in 3-D', LONG, async () => {
  await watchScenes(page);
  await button('3D').click();
  await sceneDrawn(page);
  await atRest();
  const canvas = (await page.locator('main canvas').boundingBox())!;
  const empty = { x: canvas.x + 60, y: canvas.y + 150 };

  // Worked out anew at each use, because zooming and orbiting move the floor on the screen.
  const spot = () => placeOf(page, 'floor:critic', [1, 0, 0.8]);
  const clickCritics = () => spot().then(({ x, y }) => page.mouse.click(x, y));
  // The same click toggles: the first brings the zoom to 118, the second to 32. Each time the
  // scene must rest before the next position is taken.
  for (const zoom of [118, 32]) {
    await clickCritics();
    await sceneReaches(page, `${CAMERA}.zoom === ${zoom}`);
    await atRest();
  }

  // In one jump to the sidebar: the pointer leaves the floor, and the canvas too.
  await drag(await spot(), { x: canvas.x - 40, y: canvas.y + 400 });
  await sceneReaches(page, `${CRITICS}.position.x < -5`);
  await atRest();
  // A plain array of numbers can leave the page. It is compared after the orbit, which must turn
  // the camera and leave the team where it was dropped.
  const dropped = await page.evaluate(`${CRITICS}.position.toArray()`);

  await drag(empty, { x: empty.x + 120, y: empty.y });
  await sceneReaches(page, `${CAMERA}.position.x < 10`);
  expect(await page.evaluate(`${CRITICS}.position.toArray()`)).toEqual(dropped);

  // Wherever the orbit has left the camera, the replay shows the newcomer's floor, to the left of its drawer.
  await page.evaluate(`void ((${SCENE}).scene.onAfterRender = (_, scene, camera) => scene.traverse((object) => {
    if (!object.name.startsWith('floor:')) return;
    const { x, y } = object.getWorldPosition(object.position.clone()).project(camera);
    window.wasAimed ||= camera.zoom === 118 && Math.hypot(x + 0.4, y) < 0.001;
  }))`);
  await button('Play').click();
  // The flag latches, so one well-aimed frame is enough even if the camera moves on before the
  // next poll. Projected coordinates run from -1 to 1, so x = -0.4 lies at (-0.4 + 1) / 2 = 30% of
  // the width, and y = 0 at half the height.
  await sceneReaches(page, 'window.wasAimed');
  await page.getByRole('complementary', { name: /^@/ }).waitFor();
  await button('Pause').click();

  await button('Reset').click();
  // The scene may be absent for a moment, hence the `?.`: undefined is not 0, so the wait goes on.
  await sceneReaches(page, `${SCENE}?.scene.getObjectByName('floor:critic')?.parent.position.x === 0`);
  await sceneDrawn(page);
  await atRest();
  const critic = await placeOf(page, 'agent:skeptic', [0, 0.5, 0]);
  await page.mouse.click(critic.x, critic.y);
  const drawer = page.getByRole('complementary', { name: '@skeptic' });
  await drawer.getByText('Cycle prompt from Nuvra').first().waitFor();
  await page.keyboard.press('Escape');
  await drawer.waitFor({ state: 'detached' });
  await button('Cards').click();

  await button('Delete swarm').click();
  await button('Delete', page.getByRole('dialog')).click();
  await page.getByText('No swarms').waitFor();
});
