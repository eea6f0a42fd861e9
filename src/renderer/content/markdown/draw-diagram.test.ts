// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import type { DrawingRequest } from './diagram-frame';
import { drawDiagram } from './draw-diagram';

const requestFor = (source: string): DrawingRequest => ({ id: source, source, config: {} });

const begun: string[] = [];

/** Frames whose renderer never gets done with what begins with "endless". */
beforeEach(() => {
  vi.useFakeTimers();
  begun.length = 0;
  const create = (name: string) => Document.prototype.createElement.call(document, name);
  vi.spyOn(document, 'createElement').mockImplementation((name: string) => {
    if (name !== 'iframe') return create(name);
    const element = create('iframe') as HTMLIFrameElement;
    const frame = {
      postMessage({ id, source }: DrawingRequest) {
        begun.push(source);
        if (source.startsWith('endless')) return;
        const answer = new MessageEvent('message', { data: { id, svg: '<svg/>' } });
        Object.defineProperty(answer, 'source', { value: frame });
        setTimeout(() => dispatchEvent(answer), 10);
      },
    };
    Object.defineProperty(element, 'contentWindow', { value: frame, configurable: true });
    // jsdom has none.
    Object.defineProperty(element, 'sandbox', { value: { add() {} }, configurable: true });
    setTimeout(() => element.onload?.(new Event('load')));
    return element;
  });
});

test('a text full of diagrams that never get done holds up others for one of them, and its rest waits for a click', async () => {
  const hostile = {};
  const endless = Array.from({ length: 60 }, (_, index) =>
    drawDiagram(requestFor(`endless ${index}`), () => true, { text: hostile }),
  );
  const sound = drawDiagram(requestFor('sound'), () => true, { text: {} });
  await vi.advanceTimersByTimeAsync(6000);
  expect(await sound).toBe('<svg/>');
  await vi.advanceTimersByTimeAsync(12_000);
  expect((await Promise.all(endless)).filter((svg) => svg === undefined)).toHaveLength(57);
  expect(begun).toEqual(['endless 0', 'sound', 'endless 1', 'endless 2']);

  const asked = drawDiagram(requestFor('put off'), () => true, { text: hostile, isAsked: true });
  await vi.advanceTimersByTimeAsync(100);
  expect(await asked).toBe('<svg/>');
});

test('what is under way while the computer sleeps is drawn again', async () => {
  void drawDiagram(requestFor('endless sleep'), () => true);
  await vi.advanceTimersByTimeAsync(100);
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(5500);
  expect(begun).toEqual(['endless sleep', 'endless sleep']);
});
