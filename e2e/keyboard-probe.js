// Runs in the page, and says what somebody without a mouse could not see or reach there.
(() => {
  const CONTROLS = 'a[href], button, input, select, textarea, summary, [contenteditable=true], [tabindex]';
  /** Tab stops once in each of these; the arrow keys reach the rest. */
  const GROUPS = '[role=tablist], [role=radiogroup], fieldset, [role=menu], [role=listbox], [role=tree], [role=grid]';
  /** The caret shows where the keys go. */
  const WRITTEN_IN =
    'textarea, [contenteditable=true], input:not([type=checkbox], [type=radio], [type=range], [type=file])';
  const PRESSES = ['onClick', 'onDoubleClick', 'onContextMenu'];

  const describe = (element) => {
    const words = element.getAttribute('aria-label') ?? element.textContent.trim().slice(0, 40);
    return `<${element.localName}> “${words}” .${element.getAttribute('class')?.slice(0, 90)}`;
  };
  const andAbove = (element) => (element ? [element, ...andAbove(element.parentElement)] : []);
  const isThere = (element) =>
    element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert], :disabled');

  /** The dialog or menu that holds the keys, or else the page beside the sidebar. */
  const area = () =>
    [...document.querySelectorAll('[role=dialog], [role=menu]')].findLast(isThere) ?? document.querySelector('main');

  /** How many of the four sides of its outline no box around it cuts off. */
  function sidesOfRing(element) {
    const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(element);
    const box = element.getBoundingClientRect();
    if (outlineStyle === 'none' || box.width < 2) return 0;
    const reach = Number.parseFloat(outlineOffset) + Number.parseFloat(outlineWidth) / 2;
    const sides = new Set(['left', 'top', 'right', 'bottom']);
    for (const around of andAbove(element)) {
      const { overflow, position } = getComputedStyle(around);
      if (around !== element && overflow !== 'visible') {
        const limit = around.getBoundingClientRect();
        for (const side of ['left', 'top']) if (box[side] - reach < limit[side] - 0.5) sides.delete(side);
        for (const side of ['right', 'bottom']) if (box[side] + reach > limit[side] + 0.5) sides.delete(side);
      }
      if (position === 'fixed') break;
    }
    return sides.size;
  }

  function focusShows(element) {
    for (const motion of document.getAnimations()) if (motion instanceof CSSTransition) motion.finish();
    if (element.matches(WRITTEN_IN)) return true;
    // An edge that can be dragged lights up.
    if (element.matches('hr, [role=separator]')) {
      const lit = getComputedStyle(element.firstElementChild ?? element).backgroundColor;
      return lit === getComputedStyle(element).outlineColor;
    }
    // A hidden input lends its focus to its label or to what stands for it; a link may spread over its row.
    const bearers = [...andAbove(element).slice(0, 4), element.nextElementSibling].filter(Boolean);
    const isSpread = ['::before', '::after'].some((part) => getComputedStyle(element, part).outlineStyle !== 'none');
    const isSeen = (each) => each.checkVisibility({ opacityProperty: true });
    return isSpread || element.matches('select') || bearers.some((each) => isSeen(each) && sidesOfRing(each) >= 2);
  }

  let walk;

  window.addEventListener(
    'keyup',
    ({ key }) => {
      if (key !== 'Tab' || !walk || walk.isOver) return;
      const focused = document.activeElement;
      const isInside = walk.area.contains(focused);
      // A field for a date or a time has several stops.
      walk.stays = focused === walk.last ? walk.stays + 1 : 0;
      walk.last = focused;
      if (walk.stays > 6 && walk.area.matches('main')) walk.faults.push(`Tab does not leave ${describe(focused)}`);
      walk.isOver = !isInside || walk.stays > 6 || (walk.stays === 0 && walk.reached.has(focused));
      if (!isInside && walk.area.matches('[aria-modal=true]')) walk.faults.push('Tab leaves the dialog');
      if (walk.isOver) return;
      walk.reached.add(focused);
      if (!focusShows(focused)) walk.faults.push(`The focus does not show on ${describe(focused)}`);
    },
    true,
  );

  const reactsToPress = (element) => {
    const props = element[Object.keys(element).find((name) => name.startsWith('__reactProps'))];
    return PRESSES.some((press) => props?.[press]);
  };

  function unreached({ area, controls, reached }) {
    const stops = [...reached];
    return controls.filter((element) => {
      if (!area.contains(element) || !isThere(element)) return false;
      // A picture, as the graph of memories, is a second way to what a list offers.
      if (element.matches('[role=img]')) return false;
      if (element.href && element.tabIndex < 0 && stops.some(({ href }) => href === element.href)) return false;
      const isPassed = element.tabIndex < 0 || element.matches('[type=radio]');
      const group = (isPassed && element.closest(GROUPS)) || element;
      return !stops.some((stop) => group.contains(stop));
    });
  }

  window.keyboardProbe = {
    /** Puts the focus before the first stop of the area. */
    begin(selector) {
      const within = selector ? document.querySelector(selector) : area();
      const controls = [...within.querySelectorAll('*')].filter(
        (element) =>
          isThere(element) && (reactsToPress(element) || (element.matches(CONTROLS) && element.tabIndex >= 0)),
      );
      walk = { area: within, controls, reached: new Set(), faults: [], stays: 0, isOver: false };
      if (!within.hasAttribute('tabindex')) within.tabIndex = -1;
      within.focus();
    },
    next: () => (walk.isOver ? null : document.activeElement.closest('.xterm') ? 'Shift+Escape' : 'Tab'),
    faults: () => [...walk.faults, ...unreached(walk).map((element) => `No key reaches ${describe(element)}`)],
  };
})();
