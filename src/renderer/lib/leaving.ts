import { createContext } from 'react';

/** The tab that a component is in. */
export const TabIdContext = createContext<string | undefined>(undefined);

/** What can't be kept for a person who leaves, such as a file under upload. Everything else waits for them in its place. */
interface Hold {
  /** The tab that it is in; without one, only closing the window loses it. */
  tabId?: string;
  /** The sentence that asks. */
  lost: string;
}

const holds = new Set<Hold>();

let tell = (_lost: string) => {};
let told = '';
function noteChange(): void {
  const lost = lostByLeaving();
  if (lost !== told) tell(lost);
  told = lost;
}

/** The answer lets go again. */
export function holdPage(hold: Hold): () => void {
  holds.add(hold);
  noteChange();
  return () => {
    if (holds.delete(hold)) noteChange();
  };
}

/** What leaving the tab would lose, or without `tabId` closing the window; "" when nothing would be. */
export const lostByLeaving = (tabId?: string): string =>
  [...holds].find((hold) => !tabId || hold.tabId === tabId)?.lost ?? '';

/** Hands on what closing the window would lose, whenever that changes. */
export function onAtStake(listener: typeof tell): void {
  tell = listener;
}

let onHeld = () => {};

/** Calls `ask` when the window was about to close and something held it. */
export function onClosingHeld(ask: () => void): () => void {
  onHeld = ask;
  return () => {
    onHeld = () => {};
  };
}

window.addEventListener('beforeunload', (event) => {
  if (holds.size === 0) return;
  event.preventDefault();
  // Once the browser has been told to stay.
  setTimeout(() => onHeld());
});

/** The person has agreed to lose it. */
export function dropHolds(): void {
  holds.clear();
  noteChange();
}
