// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
vi.mock('../../api/memories', () => ({
  getMemory: async (_: string, id: string) => ({
    id,
    title: `Title of ${id}`,
    preview: 'Text',
    status: 'proposed',
    scope: 'user',
    evidenceRefs: [id === 'one' ? 'memory:two' : 'memory:one'],
    wordings: id === 'several' ? [{ id: 'other', title: 'Other', content: 'Other text' }] : [],
  }),
  similarMemories: async () => [],
  memoryReceipts: async () => [],
}));
const { MemoryDetail } = await import('./memory-detail');
afterEach(cleanup);

function Opened({ start = 'one' }) {
  const [id, setId] = useState(start);
  return <MemoryDetail orgId="o" memoryId={id} onOpen={setId} onClose={() => {}} onAccept={async () => true} />;
}

test('that a proposal was changed meanwhile is said of that one alone', async () => {
  render(<Opened />);
  fireEvent.click(await screen.findByRole('button', { name: 'Accept as new memory' }));
  await screen.findByText(/was changed after you opened it/);
  fireEvent.click(screen.getByRole('button', { name: 'Memory two' }));
  await screen.findByText('Title of two');
  expect(screen.queryByText(/was changed after you opened it/)).toBeNull();
});

test('a wording that was changed meanwhile has to be picked again, and so read', async () => {
  render(<Opened start="several" />);
  fireEvent.click(await screen.findByRole('radio', { name: /Other text/ }));
  fireEvent.click(await screen.findByRole('button', { name: 'Accept as new memory' }));
  await screen.findByText(/was changed after you opened it/);
  expect([screen.queryByRole('radio', { checked: true }), screen.queryByRole('button', { name: /^Accept/ })]).toEqual([
    null,
    null,
  ]);
});
