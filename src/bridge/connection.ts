import type { FromPage, PageTasks, ToPage } from '../common/bridge';

/** JSON would turn arguments that were left out into null; the host shall not see them at all. */
function givenArguments(args: unknown[]): unknown[] {
  let count = args.length;
  while (count > 0 && args[count - 1] === undefined) count--;
  return args.slice(0, count);
}

/** The page's side of the private connection to the shell. */
export function openConnection(transmit: (text: string) => void) {
  const calls = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Set<{ callback: (payload: never) => void }>>();
  const tasks: Partial<Record<string, (...args: never[]) => unknown>> = {};
  let lastId = 0;
  let received = '';

  const send = (message: FromPage) => transmit(JSON.stringify(message));

  async function runTask(id: number, name: string, args: unknown[]): Promise<void> {
    try {
      send({ type: 'task-done', id, value: await tasks[name]?.(...(args as never[])) });
    } catch (error) {
      send({ type: 'task-done', id, error: String(error) });
    }
  }

  return {
    send,

    /** Takes a message of the shell, or a piece of it. */
    receive(piece: string, isLast: boolean): void {
      received += piece;
      if (!isLast) return;
      const text = received;
      // Before it is read, so that one without its end spoils none but the next.
      received = '';
      const message = JSON.parse(text) as ToPage;
      if (message.type === 'task') {
        void runTask(message.id, message.name, message.args);
      } else if (message.type === 'push') {
        for (const { callback } of [...(listeners.get(message.channel) ?? [])]) {
          try {
            callback(message.payload as never);
          } catch (error) {
            reportError(error);
          }
        }
      } else {
        const call = calls.get(message.id);
        calls.delete(message.id);
        if (message.error === undefined) call?.resolve(message.value as never);
        else call?.reject(new Error(message.error));
      }
    },

    request<Result>(channel: string, args: unknown[]): Promise<Result> {
      return new Promise((resolve, reject) => {
        const id = ++lastId;
        send({ type: 'request', id, channel, args: givenArguments(args) });
        calls.set(id, { resolve, reject });
      });
    },

    sendMessage(channel: string, args: unknown[]): void {
      send({ type: 'message', channel, args: givenArguments(args) });
    },

    /** Answers a function that removes exactly this callback. */
    subscribe(channel: string, callback: (payload: never) => void): () => void {
      const entry = { callback };
      const callbacks = listeners.get(channel) ?? new Set();
      listeners.set(channel, callbacks.add(entry));
      return () => callbacks.delete(entry);
    },

    /** Names what the shell may have done in this page. */
    serve(served: PageTasks): void {
      Object.assign(tasks, served);
    },
  };
}
