/** A look into the swarm's 3-D scene, through the hook that three.js offers to developer tools. */
import type { Page } from 'playwright-core';

/** In the page: the state of the scene that is open, with its camera, its renderer and its frame callbacks. */
export const SCENE = 'window.scenes.findLast((scene) => scene.__r3f)?.__r3f.root.getState()';

/** Call it before the scene is opened. */
export const watchScenes = (page: Page) =>
  page.evaluate(`{
    window.scenes = [];
    window.__THREE_DEVTOOLS__ = new EventTarget();
    __THREE_DEVTOOLS__.addEventListener('observe', ({ detail }) => detail.isScene && scenes.push(detail));
  }`);

/** Waits until the expression holds in the page, whose policy forbids `waitForFunction` with a text. */
export async function sceneReaches(page: Page, condition: string): Promise<void> {
  while (!(await page.evaluate(condition))) await page.waitForTimeout(50);
}

export const sceneDrawn = (page: Page) =>
  sceneReaches(page, `${SCENE}?.scene.getObjectByName('floor:orchestrator') && ${SCENE}.gl.info.render.frame > 0`);

/** Where the window shows a point that is given relative to the object of that name. */
export const placeOf = (page: Page, name: string, point = [0, 0, 0]) =>
  page.evaluate<{ x: number; y: number }>(`(() => {
    const { scene, camera, gl } = ${SCENE};
    const object = scene.getObjectByName('${name}');
    const { x, y } = object.localToWorld(object.position.clone().set(${point})).project(camera);
    const box = gl.domElement.getBoundingClientRect();
    return { x: box.left + ((x + 1) / 2) * box.width, y: box.top + ((1 - y) / 2) * box.height };
  })()`);
