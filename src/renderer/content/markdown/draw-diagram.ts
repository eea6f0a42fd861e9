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

/** The answer, or null when the time ran out. */
async function ask(request: DrawingRequest): Promise<DrawingAnswer | null> {
  frame ??= openFrame();
  const element = await frame;
  const began = Date.now();
  const answer = await new Promise<DrawingAnswer | null>((done) => {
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
  // The computer has slept meanwhile, or stood still: that says nothing of the diagram.
  const wasAway = !answer && Date.now() - began > 2 * DRAWING_MS;
  return wasAway ? ask(request) : answer;
}

interface Waiting {
  request: DrawingRequest;
  /** The text in which it stands. */
  text: object;
  /** A person has asked for it. */
  isAsked: boolean;
  isWanted: () => boolean;
  done: (svg: Drawing) => void;
}

/** Null when it can't be drawn, undefined when it waits until somebody asks for it. */
export type Drawing = string | null | undefined;

/** Diagrams that ran out of time, which would only do so again. */
const hopeless = new Set<string>();
/** How often that happened in a text. One that is full of such diagrams must not hold up those of others for long. */
const ends = new WeakMap<object, number>();
const MAX_ENDS = 3;
const endsOf = ({ text }: Waiting) => ends.get(text) ?? 0;

const queue: Waiting[] = [];
let isDrawing = false;

/** Takes what a person asked for first, then the texts in which nothing has run out of time. */
function next(): Waiting | undefined {
  const rank = (waiting: Waiting) => (waiting.isAsked ? -1 : endsOf(waiting));
  const first = queue.reduce<Waiting | undefined>(
    (best, waiting) => (best && rank(best) <= rank(waiting) ? best : waiting),
    undefined,
  );
  if (first) queue.splice(queue.indexOf(first), 1);
  return first;
}

async function draw(waiting: Waiting): Promise<Drawing> {
  const { request, text, isAsked, isWanted } = waiting;
  if (!isWanted()) return null;
  if (!isAsked && hopeless.has(request.source)) return null;
  if (!isAsked && endsOf(waiting) >= MAX_ENDS) return undefined;
  const answer = await ask(request);
  if (!answer) {
    hopeless.add(request.source);
    ends.set(text, endsOf(waiting) + 1);
  }
  return answer && 'svg' in answer ? answer.svg : null;
}

async function drawAll(): Promise<void> {
  if (isDrawing) return;
  isDrawing = true;
  for (let waiting = next(); waiting; waiting = next()) waiting.done(await draw(waiting).catch(() => null));
  isDrawing = false;
}

/** Draws one diagram after the other. It isn't drawn when it isn't wanted any more as its turn comes. */
export const drawDiagram = (
  request: DrawingRequest,
  isWanted: () => boolean,
  { text = request, isAsked = false }: { text?: object; isAsked?: boolean } = {},
): Promise<Drawing> =>
  new Promise((done) => {
    queue.push({ request, text, isAsked, isWanted, done });
    void drawAll();
  });
