import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { callAsPerson, onlineMachineId } from '../e2e/agent-app';
import { type DesktopApp, showPage, signIn, startDesktopApp } from '../e2e/desktop-app';
import { SCENE, sceneDrawn, watchScenes } from '../e2e/swarm-scene';
import { openDatabase } from '../src/server/core/database';
import { fillBigSwarm } from '../src/server/testing/big-swarm';
import { longestTask, painted, taskFigures } from './support/long-tasks';
import { renderedBy } from './support/rendered-by';

const SIZE = { cycles: 500, posts: 2000, tasks: 300, agents: 40 };
const FRAME_MS = 2;

const until = (text: string) =>
  `while (!document.querySelector('main').textContent.includes('${text}')) { ${painted} }`;
const count = (name: string, value: number, limit = 0) => ({
  name,
  value: `${value}`,
  limit: `${limit}`,
  ok: value <= limit,
});

async function storeSwarm(app: DesktopApp): Promise<string> {
  const draft = { goal: 'Why is the checkout so slow?', machineId: await onlineMachineId(app), autoStart: false };
  const { swarm } = await callAsPerson(app, 'POST', '/swarms', draft);
  const db = openDatabase(join(app.home, 'server', 'server.db'));
  fillBigSwarm(db, swarm.id, SIZE);
  db.close();
  return swarm.id;
}

async function measureBoard(page: Page, addPost: (body: string) => Promise<unknown>) {
  const row = 'main a[href^="/swarms/"]';
  await page.locator(row).waitFor();
  const opening = await longestTask(page, `document.querySelector('${row}').click(); ${until('src/prices.ts')}`);
  const scrolling = await longestTask(
    page,
    `const list = document.querySelector('article').closest('.overflow-y-auto');
    for (let step = 0; step < 200; step++) { list.scrollTop += 300; ${painted} }
    for (let step = 50; step >= 0; step--) { list.scrollTop = (list.scrollHeight * step) / 50; ${painted} }`,
  );
  await addPost('The first new post');
  const polling = await longestTask(page, until('The first new post'));
  const rendered = await renderedBy(page, 'article', async () => {
    await addPost('The second new post');
    await page.getByText('The second new post').waitFor();
  });
  const tasks = {
    [`Opening a board of ${SIZE.posts} posts`]: opening,
    'Scrolling it': scrolling,
    'A poll with one new post': polling,
  };
  return [...taskFigures(tasks), count('Other posts that this poll redraws', rendered - 1)];
}

/** The median time that our frame callbacks take together, and how often React commits meanwhile. */
const measureFrames = (page: Page) =>
  page.evaluate<{ ms: number; commits: number }>(`(async () => {
    const { internal, gl, invalidate } = ${SCENE};
    const frames = new Map();
    for (const subscriber of internal.subscribers) {
      const { ref } = subscriber;
      subscriber.ref = { current: (...args) => {
        const [start, { frame }] = [performance.now(), gl.info.render];
        ref.current(...args);
        frames.set(frame, (frames.get(frame) ?? 0) + performance.now() - start);
      } };
    }
    const before = window.commits;
    while (frames.size < 20) { invalidate(); ${painted} }
    return { ms: [...frames.values()].sort((a, b) => a - b)[10], commits: window.commits - before };
  })()`);

async function measureScene(page: Page) {
  const isLoadedEarly = await page.evaluate<boolean>(`'__THREE__' in window`);
  await watchScenes(page);
  await page.getByRole('button', { name: '3D' }).click();
  await sceneDrawn(page);
  const { ms, commits } = await measureFrames(page);

  await page.getByRole('link', { name: '← Swarms' }).click({ modifiers: ['Control'] });
  await page.getByRole('button', { name: 'Play' }).click();
  await page.keyboard.press('Control+2');
  await page.getByRole('button', { name: 'Reset' }).waitFor({ state: 'hidden' });
  const frame = async () => {
    await page.waitForTimeout(1500);
    return page.evaluate<number>(`${SCENE}.gl.info.render.frame`);
  };
  const hiddenAt = await frame();
  return [
    count('Loads of the 3-D library before its layout is opened', Number(isLoadedEarly)),
    {
      name: `Our frame callbacks with ${SIZE.agents} agents, median`,
      value: `${ms.toFixed(1)} ms`,
      limit: `${FRAME_MS} ms`,
      ok: ms < FRAME_MS,
    },
    count('Commits of React in 20 frames', commits),
    count('Frames of a replay in a hidden tab', (await frame()) - hiddenAt),
  ];
}

export async function run() {
  const app = await startDesktopApp();
  try {
    await signIn(app, { email: 'owner@example.com', name: 'Owner' });
    const page = await app.page();
    const id = await storeSwarm(app);
    const addPost = (body: string) => callAsPerson(app, 'POST', `/swarms/${id}/directives`, { body });
    // React tells this hook of every commit; those of the scene have a store, not an element, as their container.
    await page.addInitScript(`window.commits = 0;
      window.__REACT_DEVTOOLS_GLOBAL_HOOK__ = { supportsFiber: true, inject: () => 1,
        onCommitFiberRoot: (_, root) => { if (!(root.containerInfo instanceof Node)) window.commits++; } };`);
    await showPage(page, '/swarms');
    return [...(await measureBoard(page, addPost)), ...(await measureScene(page))];
  } finally {
    await app.close();
  }
}
