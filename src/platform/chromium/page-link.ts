import type { BridgeSetup, FromPage, PageTaskName, PageTaskResult, PageTasks, ToPage } from '../../common/bridge';
import { isSameOrigin } from '../same-origin';
import { withCorsHeaders } from './missing-cors';
import type { Session } from './pipe';

export interface PageLinkOptions {
  session: Session;
  /** Pages are known to the browser by the id of their top frame. */
  targetId: string;
  setup: BridgeSetup;
  /** The text of the bridge script. */
  bridge: string;
  serverOrigin: string;
  /** The application itself closes the page or loads it again. */
  isEnding(): boolean;
  onMessage(message: Exclude<FromPage, { type: 'task-done' }>): void;
  onLoaded(): void;
  onCrashed(): void;
}

/** The browser hands a page each call in one go, which takes long for a long text. */
const PIECE_LENGTH = 50_000;

export type PageLink = ReturnType<typeof linkPage>;

/**
 * Ties a page that waits for its start to the shell: the bridge goes in before the page's first script, calls are
 * taken from the top frame of our own origin alone, the page can't wander off, and the workspace server's answers get
 * the headers that let the page read them.
 */
export function linkPage(options: PageLinkOptions) {
  const { session, targetId, setup, serverOrigin } = options;
  const tasks = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>();
  let lastTask = 0;
  /** The world of scripts in which our page runs, while it does. */
  let world: number | null = null;

  /** A page that closes meanwhile needs no answer. */
  const send: Session['send'] = (method, ...params) => {
    const sent = session.send(method, ...params);
    sent.catch(() => {});
    return sent;
  };

  function leaveWorld(): void {
    world = null;
    for (const { reject } of tasks.values()) reject(new Error('The page was left.'));
    tasks.clear();
  }

  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { isDefault, frameId } = (context.auxData ?? {}) as { isDefault?: boolean; frameId?: string };
    if (isDefault && frameId === targetId && context.origin === setup.origin) world = context.id;
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    if (executionContextId === world) leaveWorld();
  });
  session.on('Runtime.executionContextsCleared', leaveWorld);

  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name !== setup.connection || executionContextId !== world) return;
    const message = JSON.parse(payload) as FromPage;
    if (message.type !== 'task-done') {
      options.onMessage(message);
      return;
    }
    const task = tasks.get(message.id);
    tasks.delete(message.id);
    if (message.error === undefined) task?.resolve(message.value as never);
    else task?.reject(new Error(message.error));
  });

  session.on('Fetch.requestPaused', (paused) => {
    const { requestId, request, frameId, responseStatusCode, responseErrorReason, responseHeaders } = paused;
    if (responseStatusCode !== undefined || responseErrorReason !== undefined) {
      const readable = responseStatusCode !== undefined && isSameOrigin(request.url, serverOrigin);
      const headers = readable ? withCorsHeaders(request.method, responseHeaders ?? [], setup.origin) : null;
      const changed = headers ? { responseCode: responseStatusCode, responseHeaders: headers } : {};
      send('Fetch.continueResponse', { requestId, ...changed });
    } else if (frameId === targetId && !isSameOrigin(request.url, setup.origin)) {
      send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      options.onMessage({ type: 'leave', url: request.url });
    } else {
      send('Fetch.continueRequest', { requestId });
    }
  });

  session.on('Page.loadEventFired', options.onLoaded);
  session.on('Inspector.targetCrashed', () => {
    leaveWorld();
    options.onCrashed();
  });
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    // The page asks the person itself, and closes when they agree. Whoever ends the application isn't held up.
    if (type === 'beforeunload') send('Page.handleJavaScriptDialog', { accept: options.isEnding() });
  });

  const source = `(function (nuvraSetup) {${options.bridge}\n})(${JSON.stringify(setup)})`;
  const prepared = Promise.allSettled([
    send('Runtime.enable'),
    send('Runtime.addBinding', { name: setup.connection }),
    send('Page.enable'),
    send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true }),
    send('Fetch.enable', {
      patterns: [
        { urlPattern: `${serverOrigin}/*`, requestStage: 'Response' },
        { urlPattern: '*', resourceType: 'Document', requestStage: 'Request' },
      ],
    }),
    send('Inspector.enable'),
    send('Runtime.runIfWaitingForDebugger'),
  ]);

  /** Always the same text, so that the page doesn't compile and keep a script for each message. */
  const functionDeclaration = `(...piece) => globalThis[${JSON.stringify(setup.connection)}](...piece)`;
  function deliver(message: ToPage): void {
    if (world === null) return;
    const text = JSON.stringify(message);
    for (let from = 0; from < text.length; from += PIECE_LENGTH) {
      const values = [{ value: text.slice(from, from + PIECE_LENGTH) }, { value: from + PIECE_LENGTH >= text.length }];
      const call = { functionDeclaration, arguments: values, executionContextId: world, silent: true };
      send('Runtime.callFunctionOn', call);
    }
  }

  return {
    /** The browser has taken everything that the page must find at its start. */
    prepared,
    send: deliver,
    run<K extends PageTaskName>(name: K, ...args: Parameters<PageTasks[K]>): Promise<PageTaskResult<K>> {
      if (world === null) return Promise.reject(new Error('The page is not ready.'));
      const id = ++lastTask;
      deliver({ type: 'task', id, name, args });
      return new Promise((resolve, reject) => tasks.set(id, { resolve, reject }));
    },
    end: leaveWorld,
  };
}
