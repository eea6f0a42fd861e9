// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { DrawingRequest } from './diagram-frame';

installDesktop();
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

const drawDiagram = vi.hoisted(() =>
  vi.fn(
    async ({ source }: DrawingRequest): Promise<string | null> =>
      source.includes('wrong') ? null : `<svg><title>${source.split('\n')[1]}</title></svg>`,
  ),
);
vi.mock('./draw-diagram', () => ({ drawDiagram }));

const { looksIncomplete, MermaidDiagram } = await import('./mermaid-diagram');
const { ThemeProvider, useTheme } = await import('../../state/theme');

function Dark() {
  const { setTheme } = useTheme();
  return <button type="button" onClick={() => setTheme('dark')} aria-label="dark" />;
}
const diagram = (source: string) => (
  <ThemeProvider>
    <MermaidDiagram source={source} />
    <Dark />
  </ThemeProvider>
);
const wait = (ms: number) => act(async () => void (await vi.advanceTimersByTimeAsync(ms)));
const WARNING = 'Diagram could not be rendered — showing source.';

beforeEach(() => {
  vi.clearAllMocks();
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('a diagram that is being written waits until it stands still, and keeps its last drawing meanwhile', async () => {
  const view = render(diagram('graph LR'));
  await wait(1000);
  expect(drawDiagram).not.toHaveBeenCalled();
  expect(screen.queryByText(WARNING)).toBe(null);
  view.rerender(diagram('graph LR\nA-->B'));
  await wait(300);
  view.rerender(diagram('graph LR\nA-->B\nB-->C'));
  await wait(449);
  expect(drawDiagram).not.toHaveBeenCalled();
  await wait(1);
  expect(view.container.querySelector('svg')?.textContent).toBe('A-->B');

  view.rerender(diagram('graph LR\nwrong'));
  await wait(449);
  expect(view.container.querySelector('svg')).toBeTruthy();
  await wait(1);
  expect(screen.getByText(WARNING)).toBeTruthy();
  expect(view.container.querySelector('pre')?.textContent).toBe('graph LR\nwrong\n');
  view.rerender(diagram('graph LR\nC-->D'));
  await wait(450);
  expect(view.container.querySelector('svg')?.textContent).toBe('C-->D');
});

test('a slow drawing never takes the place of a later one; the theme draws anew', async () => {
  let finish = (_: string) => {};
  drawDiagram.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)));
  const view = render(diagram('graph LR\nold'));
  await wait(0);
  view.rerender(diagram('graph LR\nnew'));
  await wait(450);
  await act(async () => finish('<svg><title>old</title></svg>'));
  expect(view.container.querySelector('svg')?.textContent).toBe('new');
  await act(async () => void fireEvent.click(screen.getByLabelText('dark')));
  await wait(0);
  const requests = drawDiagram.mock.calls.map(([request]) => request);
  expect(requests.map(({ config }) => `${config.theme} ${config.securityLevel}`)).toEqual([
    'neutral strict',
    'neutral strict',
    'dark strict',
  ]);
  expect(new Set(requests.map(({ id }) => id)).size).toBe(requests.length);

  fireEvent.click(screen.getByText('View source'));
  expect(view.container.querySelector('svg')).toBe(null);
  fireEvent.click(screen.getByText('View diagram'));
  expect(view.container.querySelector('svg')).toBeTruthy();
});

test('a huge diagram is drawn when somebody asks for it', async () => {
  const { container } = render(diagram(`graph LR\n${'A-->B\n'.repeat(300)}`));
  await wait(1000);
  expect(container.querySelector('pre')?.textContent).toContain('A-->B');
  expect(drawDiagram).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText('View diagram'));
  await wait(0);
  expect(container.querySelector('svg')).toBeTruthy();
});

test('what is too short to be a diagram yet', () => {
  expect(['pie\n"a"', 'graph LR', 'graph LR\n\n', 'graph LR\nA'].map(looksIncomplete)).toEqual([
    true,
    true,
    true,
    false,
  ]);
});
