// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import * as docs from '../../api/docs';
import * as files from '../../api/room-files';
import { ArtifactsBrowser } from './artifacts-browser';

await vi.hoisted(async () => (await import('../../testing/desktop')).installDesktop());
vi.mock('../../api/docs');
vi.mock('../../api/room-files');

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test('an open list takes in what an agent makes, and what is being read stays', async () => {
  vi.useFakeTimers();
  const titled = (id: string) => ({ id, title: `Doc ${id}`, content: `Words of ${id}` }) as never;
  vi.mocked(docs.fetchDoc).mockImplementation(async (id) => titled(id));
  vi.mocked(docs.fetchRoomDocs)
    .mockResolvedValueOnce([titled('a')])
    .mockResolvedValue([titled('b'), titled('a')]);
  const file = { path: 'artifacts/fees.csv', name: 'fees.csv', sizeBytes: 1 };
  vi.mocked(files.fetchRoomAgentArtifacts).mockResolvedValueOnce([]).mockResolvedValue([file]);
  await act(async () => render(<ArtifactsBrowser roomId="r" agentId="a" width={400} onClose={() => {}} />));
  const listed = () => [...document.querySelectorAll('button[title]')].map(({ textContent }) => textContent);
  expect(listed()).toEqual(['Doc a']);
  screen.getByText('Words of a');

  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(listed()).toEqual(['Doc b', 'Doc a', 'fees.csv']);
  screen.getByText('Words of a');
});
