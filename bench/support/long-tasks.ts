import type { Page } from 'playwright-core';

export const painted = 'await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));';

/** A statement for the page that waits, frame by frame, until the expression holds. */
export const until = (condition: string) =>
  `for (let frames = 0; !(${condition}); frames++) { if (frames > 2000) throw new Error('It never came.'); ${painted} }`;

/** The longest task of the page, if one took over 50 ms, while a script runs in it. */
export const longestTask = (page: Page, script: string) =>
  page.evaluate(`(async () => {
    let longest = 0;
    const observer = new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) longest = Math.max(longest, duration);
    });
    ${painted}
    observer.observe({ type: 'longtask' });
    ${script}
    await new Promise((done) => setTimeout(done, 200));
    return longest;
  })()`) as Promise<number>;

const TASK_MS = 50;

/** The lines of a bench for what `longestTask` has found, by the names of the steps. */
export const taskFigures = (tasks: Record<string, number>) =>
  Object.entries(tasks).map(([name, longest]) => ({
    name: `${name}: longest task`,
    value: longest ? `${longest.toFixed(1)} ms` : 'none over the limit',
    limit: `${TASK_MS} ms`,
    ok: longest <= TASK_MS,
  }));
