import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type BuiltPage, buildPage } from '../test/built-page';

let built: BuiltPage;
beforeAll(async () => {
  built = await buildPage('test/pages/brand', { args: ['--enable-unsafe-swiftshader'] });
});
afterAll(() => built?.close());

const show = (page: Page, shown: object) => page.evaluate(`brand.show(${JSON.stringify(shown)})`);

/** Keeps the context of the latest frame, and the red of two pixels left of its middle: on the logo and beside it. */
const WATCH_REVEAL = `{
  const { drawArrays } = WebGL2RenderingContext.prototype;
  WebGL2RenderingContext.prototype.drawArrays = function (...args) {
    drawArrays.apply(this, args);
    window.gl = this;
    window.reds = [0.38, 0.02].map((x) => {
      const pixel = new Uint8Array(4);
      this.readPixels(this.canvas.width * x, this.canvas.height / 2, 1, 1, this.RGBA, this.UNSIGNED_BYTE, pixel);
      return Math.round(pixel[0] / 255);
    });
  };
  window.reds = null;
}`;

test('the reveal ends on the bare logo and gives its context back; whatever fails, it reports its end', async () => {
  const page = await built.open();
  await page.evaluate(WATCH_REVEAL);
  const completions = () => page.evaluate('brand.calls.length');
  const still = page.locator('[data-still]');

  await show(page, { reveals: [{ look: 'dark', time: 3.5 }] });
  await expect.poll(completions).toBe(1);
  expect(await page.evaluate('reds')).toEqual([1, 0]);
  await show(page, { reveals: [] });
  expect(await page.evaluate('gl.isContextLost()')).toBe(true);

  // The white ground of an opaque picture is no part of the logo.
  const logo = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 8 8"><path d="M0 0h8v8H0z" fill="#fff"/>
    <path d="M1 1h1v3H1z"/></svg>`;
  await show(page, { reveals: [{ look: 'dark', time: 3.5, logo }] });
  await expect.poll(completions).toBe(2);
  expect(await page.evaluate('reds')).toEqual([0, 0]);
  await still.waitFor({ state: 'detached' });
  await page.evaluate("gl.getExtension('WEBGL_lose_context').loseContext()");
  await still.waitFor();
  expect(await completions()).toBe(3);

  await show(page, { reveals: [{ logo: '/images/missing.png' }] });
  await expect.poll(completions).toBe(4);
  expect(await page.locator('canvas').count()).toBe(0);
  await page.close();
});

/** Whether the wordmark draws within the next ten frames and half a second. */
const IS_DRAWING = `(async () => {
  const pen = document.querySelector('canvas').getContext('2d');
  let isDrawing = false;
  pen.clearRect = function (...args) {
    isDrawing = true;
    CanvasRenderingContext2D.prototype.clearRect.apply(this, args);
  };
  await new Promise((done) => setTimeout(done, 500));
  for (let frame = 0; frame < 10; frame++) await new Promise(requestAnimationFrame);
  return isDrawing;
})()`;

test('drawn in software, the garden has its face, rests when left alone, wakes for the pointer, and never in a hidden tab', async () => {
  const page = await built.open();
  // This browser passes its software drawing off as a graphics card.
  await page.evaluate('delete window.WebGL2RenderingContext');
  await show(page, { garden: true });
  const faces = "[...document.fonts].filter(({ status }) => status === 'loaded').map(({ family }) => family).join()";
  await expect.poll(() => page.evaluate(faces)).toContain('Playfair Display');
  await expect.poll(() => page.evaluate(IS_DRAWING)).toBe(false);

  const picture = () => page.evaluate("document.querySelector('canvas').toDataURL()");
  const atRest = await picture();
  await page.mouse.move(300, 100);
  await expect.poll(async () => (await picture()) === atRest).toBe(false);

  await show(page, { isTabActive: false });
  await page.mouse.move(600, 100);
  expect(await page.evaluate(IS_DRAWING)).toBe(false);
  await page.close();
});

/** A graphics card, and frames that come only when asked for, 64 ms apart. */
const PLAY_FRAMES = `{
  const { getContext } = HTMLCanvasElement.prototype;
  HTMLCanvasElement.prototype.getContext = function (kind) {
    return kind === 'webgl2' ? { getExtension() {} } : getContext.call(this, kind);
  };
  window.nextFrame = null;
  window.requestAnimationFrame = (call) => void (nextFrame = call);
  window.playFrames = (most) => {
    let count = 0;
    for (; count < most && nextFrame; count++) {
      const call = nextFrame;
      nextFrame = null;
      call(64 * count);
    }
    return count;
  };
  null;
}`;

test('with a graphics card the garden moves in every frame, and rests as well when left alone', async () => {
  const page = await built.open();
  await page.evaluate(PLAY_FRAMES);
  await show(page, { garden: true });
  await expect.poll(() => page.evaluate('playFrames(100)')).toBe(100);
  await expect.poll(() => page.evaluate('playFrames(2000)')).toBe(0);
  await page.mouse.move(300, 100);
  await expect.poll(() => page.evaluate('playFrames(10)')).toBe(10);
  await page.close();
});
