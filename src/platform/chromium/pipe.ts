/**
 * The browser's own control channel: JSON messages parted by a zero byte over two inherited pipes. Only the program
 * that started the browser holds them, so nothing else on the computer can use them.
 */
import type { Readable, Writable } from 'node:stream';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Listener = (params: never) => void;

interface Incoming {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/** Talks to one target (a page), or to the browser itself. */
export interface Session {
  send<C extends keyof Commands>(method: C, ...params: Commands[C]['paramsType']): Promise<Commands[C]['returnType']>;
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): () => void;
}

export interface Pipe extends Session {
  session(id: string): Session;
  /** Forgets a target that is gone: its listeners end, its open calls fail. */
  drop(sessionId: string): void;
}

const GONE = 'The window is gone.';

export function openPipe(input: Readable, output: Writable, onClose: () => void): Pipe {
  const calls = new Map<number, { session: string; resolve: (value: never) => void; reject: (error: Error) => void }>();
  const listeners = new Map<string, Map<string, Set<Listener>>>();
  let lastId = 0;
  let open = true;

  function failCalls(of: (session: string) => boolean): void {
    for (const [id, call] of calls) {
      if (!of(call.session)) continue;
      calls.delete(id);
      call.reject(new Error(GONE));
    }
  }

  function receive(text: string): void {
    const message = JSON.parse(text) as Incoming;
    if (message.id !== undefined) {
      const call = calls.get(message.id);
      calls.delete(message.id);
      if (message.error) call?.reject(new Error(message.error.message));
      else call?.resolve(message.result as never);
    } else if (message.method) {
      const callbacks = listeners.get(message.sessionId ?? '')?.get(message.method);
      for (const listener of callbacks ? [...callbacks] : []) listener(message.params as never);
    }
  }

  let partial: Buffer[] = [];
  input.on('data', (chunk: Buffer) => {
    let from = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, from)) {
      const rest = chunk.subarray(from, end);
      receive((partial.length ? Buffer.concat([...partial, rest]) : rest).toString('utf8'));
      partial = [];
      from = end + 1;
    }
    if (from < chunk.length) partial.push(chunk.subarray(from));
  });

  function close(): void {
    if (!open) return;
    open = false;
    failCalls(() => true);
    onClose();
  }
  input.on('close', close);
  input.on('error', close);
  output.on('error', close);

  function session(sessionId: string): Session {
    return {
      send(method, ...params) {
        if (!open) return Promise.reject(new Error(GONE));
        const id = ++lastId;
        output.write(`${JSON.stringify({ id, method, params: params[0], sessionId: sessionId || undefined })}\0`);
        return new Promise((resolve, reject) => calls.set(id, { session: sessionId, resolve, reject }));
      },
      on(event, listener) {
        const events = listeners.get(sessionId) ?? new Map<string, Set<Listener>>();
        listeners.set(sessionId, events);
        const callbacks = events.get(event) ?? new Set<Listener>();
        events.set(event, callbacks);
        callbacks.add(listener as Listener);
        return () => callbacks.delete(listener as Listener);
      },
    };
  }

  return {
    ...session(''),
    session,
    drop(sessionId) {
      listeners.delete(sessionId);
      failCalls((of) => of === sessionId);
    },
  };
}
