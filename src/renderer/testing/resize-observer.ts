import { vi } from 'vitest';

class IdleObserver {
  observe() {}
  unobserve() {}
  disconnect() {}
}

/** jsdom has no `ResizeObserver`. This one never reports, as nothing is laid out there. */
export const stubResizeObserver = () => void vi.stubGlobal('ResizeObserver', IdleObserver);
