import type { DrawingAnswer, DrawingRequest } from './diagram-frame';

/** A short text can keep the renderer busy for ever, which no look at it can tell. */
const DRAWING_MS = 5000;

/**
 * The frame that draws all diagrams of the window. Without our origin it gets a process of its own, which ends with it.
 */
let frame: Promise<HTMLIFrameElement> | undefined;
/** Whatever looks through the page for frames means those that people see, so this one stands in a tree of its own. */
let host: HTMLElement;

function openFrame(): Promise<HTMLIFrameElement> {
  const element = document.createElement('iframe');
  element.src = '/diagram.html';
  element.sandbox.add('allow-scripts');
  element.title = 'Diagrams';
  element.inert = true;
  element.ariaHidden = 'true';
  // It must have a size, since the renderer measures words, and be in view, since browsers slow down the others.
  element.style.cssText =
    'position:fixed;inset:0;width:100%;height:100%;border:0;opacity:0;pointer-events:none;z-index:-1;color-scheme:normal';
  return new Promise((ready) => {
    element.onload = () => ready(element);
    host = document.createElement('div');
    host.attachShadow({ mode: 'closed' }).append(element);
    document.body.append(host);
  });
}

async function ask(request: DrawingRequest): Promise<DrawingAnswer | null> {
  frame ??= openFrame();
  const element = await frame;
  return new Promise((done) => {
    const end = (answer: DrawingAnswer | null) => {
      clearTimeout(timer);
      removeEventListener('message', onMessage);
      done(answer);
    };
    const onMessage = ({ source, data }: MessageEvent<DrawingAnswer>) => {
      if (source === element.contentWindow && data.id === request.id) end(data);
    };
    const timer = setTimeout(() => {
      host.remove();
      frame = undefined;
      end(null);
    }, DRAWING_MS);
    addEventListener('message', onMessage);
    element.contentWindow!.postMessage(request, '*');
  });
}

/** Those that ran out of time, which would only do so again. */
const hopeless = new Set<string>();
let last: Promise<unknown> = Promise.resolve();

/** Draws one diagram after the other. Null when it can't be drawn, or isn't wanted any more when its turn has come. */
export function drawDiagram(request: DrawingRequest, isWanted: () => boolean): Promise<string | null> {
  const drawn = last.then(async () => {
    if (!isWanted() || hopeless.has(request.source)) return null;
    const answer = await ask(request);
    if (!answer) hopeless.add(request.source);
    return answer && 'svg' in answer ? answer.svg : null;
  });
  last = drawn.catch(() => {});
  return drawn;
}
