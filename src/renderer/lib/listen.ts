type Events = WindowEventMap & DocumentEventMap;
type EventOf<Name> = Name extends keyof Events ? Events[Name] : CustomEvent;

/** Has each listener hear the event that it is named by, until the answer is called. */
export function listen<Name extends string>(
  target: EventTarget,
  listeners: { [Each in Name]: (event: EventOf<Each>) => unknown },
  options?: AddEventListenerOptions,
): () => void {
  const ended = new AbortController();
  for (const [name, listener] of Object.entries(listeners)) {
    target.addEventListener(name, listener as EventListener, { ...options, signal: ended.signal });
  }
  return () => ended.abort();
}
