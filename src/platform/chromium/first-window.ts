import { randomBytes } from 'node:crypto';
import type { Pipe } from './pipe';
import type { ChromiumWindow } from './window';

export const newWindowId = () => randomBytes(16).toString('hex');

export interface Target {
  pipe: Pipe;
  sessionId: string;
  targetId: string;
}

/** The window that the browser's starting command opens, before the host knows what it is to show. */
export interface FirstWindow {
  id: string;
  /** Set once the browser has made it. */
  target: Target | null;
  /** Its page is held back until the host has taken the window. */
  taken: Promise<ChromiumWindow>;
  take(window: ChromiumWindow): void;
}

export function reserveFirstWindow(): FirstWindow {
  let take: FirstWindow['take'] = () => {};
  const taken = new Promise<ChromiumWindow>((resolve) => {
    take = resolve;
  });
  return { id: newWindowId(), target: null, taken, take };
}
