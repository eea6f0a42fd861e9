import { createStore, useStore } from './store';

/** False while the opening logo covers the window. What lies under it is inert, and can't take the focus until then. */
export const takesInput = createStore(true);

export const useTakesInput = (): boolean => useStore(takesInput, (value) => value);
