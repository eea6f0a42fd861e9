/** Listeners by event name; adding one answers the function that removes it. */
export function emitter<Events extends { [K in keyof Events]: (...args: never[]) => unknown }>() {
  const listeners = new Map<keyof Events, Set<(...args: never[]) => unknown>>();

  return {
    on<K extends keyof Events>(event: K, listener: Events[K]): () => void {
      const callbacks = listeners.get(event) ?? new Set();
      listeners.set(event, callbacks.add(listener));
      return () => callbacks.delete(listener);
    },
    /** Answers what the listeners gave back. One that throws doesn't keep the others from the event. */
    emit<K extends keyof Events>(event: K, ...args: Parameters<Events[K]>): unknown[] {
      return [...(listeners.get(event) ?? [])].map((listener) => {
        try {
          return listener(...args);
        } catch (error) {
          console.error(`[shell] ${String(event)}`, error);
          return undefined;
        }
      });
    },
  };
}
