/** Between the composer and a list beside it, and between that and the edge of the view. */
export const GAP = 8;

/** The composer that a list belongs to, and how high the list may be above and below it; null in a hidden tab. */
export function roomAround(list: HTMLElement): { composer: DOMRect; above: number; below: number } | null {
  const composer = list.offsetParent?.getBoundingClientRect();
  if (!composer) return null;
  let [top, bottom] = [0, window.innerHeight];
  for (let around = list.parentElement; around && around !== document.body; around = around.parentElement) {
    if (getComputedStyle(around).overflowY === 'visible') continue;
    const clip = around.getBoundingClientRect();
    [top, bottom] = [Math.max(top, clip.top), Math.min(bottom, clip.bottom)];
  }
  return { composer, above: composer.top - top - 2 * GAP, below: bottom - composer.bottom - 2 * GAP };
}
