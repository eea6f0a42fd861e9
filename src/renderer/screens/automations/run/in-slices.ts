const SLICE = 100;

/** Ends the task after work on a long list. */
export const pauseAfter = (items: unknown[]) => items.length > SLICE && new Promise((resume) => setTimeout(resume));

/** Works through a long list in many short tasks, so that the page stays responsive. A short one takes no extra task. */
export async function inSlices<T>(items: T[], work: (slice: T[]) => void): Promise<void> {
  for (let from = 0; from < items.length; from += SLICE) {
    work(items.slice(from, from + SLICE));
    await pauseAfter(items);
  }
}
