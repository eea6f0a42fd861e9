import { listen } from '../../lib/listen';

/** Below this distance from the end, in pixels, the view follows new content. */
const NEAR_END = 64;

export interface FollowEnd {
  isFollowing: () => boolean;
  /** There is content, or it has another size. */
  grown: () => void;
  /** The reader wants to stay where they are. */
  letGo: () => void;
  /** Back to the end, wherever the reader is. */
  resume: () => void;
  close: () => void;
}

/**
 * Keeps a view at the end of its content while that grows, until the reader moves away. Growth alone never counts as
 * moving away, however much comes between two frames.
 */
export function followEnd(view: HTMLElement, nearEnd = NEAR_END): FollowEnd {
  let following = true;
  /** The reader is on their way up, still close to the end. */
  let leaving = false;
  let lastTop = 0;
  let lastSize = '';
  /** What the reader has just unfolded. */
  let opened: Element | null = null;
  let fingerY: number | null = null;

  /** A view of another size wraps its rows anew, and the browser scrolls it for that. */
  const wasResized = () => {
    const before = lastSize;
    lastSize = `${view.clientWidth} ${view.clientHeight}`;
    return before !== '' && before !== lastSize;
  };
  const toEnd = () => {
    view.scrollTop = view.scrollHeight;
    lastTop = view.scrollTop;
  };
  const leave = () => {
    following = false;
    leaving = true;
  };

  const onScroll = () => {
    const top = view.scrollTop;
    const movedUp = !wasResized() && top < lastTop - 1;
    lastTop = top;
    if (!movedUp) leaving = false;
    if (view.scrollHeight - top - view.clientHeight < nearEnd) following = !leaving;
    else if (movedUp) following = false;
  };

  /** What is unfolded and longer than the view is read from its beginning. */
  const grown = () => {
    const toggle = opened;
    opened = null;
    wasResized();
    if (!following) return;
    const toGo = view.scrollHeight - view.scrollTop - view.clientHeight;
    if (toggle?.isConnected && toggle.getBoundingClientRect().top - toGo < view.getBoundingClientRect().top)
      following = false;
    else toEnd();
  };

  const close = listen(
    view,
    {
      scroll: onScroll,
      click: ({ target }) => (opened = (target as Element).closest('[aria-expanded=false]:not([aria-haspopup])')),
      wheel: ({ deltaY }) => deltaY < 0 && leave(),
      touchstart: ({ touches }) => (fingerY = touches[0]?.clientY ?? null),
      touchmove({ touches }) {
        const y = touches[0]?.clientY ?? null;
        if (y !== null && fingerY !== null && y > fingerY + 2) leave();
        fingerY = y;
      },
    },
    { passive: true },
  );

  return {
    isFollowing: () => following,
    grown,
    letGo: () => {
      following = false;
    },
    resume: () => {
      following = true;
      leaving = false;
      toEnd();
    },
    close,
  };
}
