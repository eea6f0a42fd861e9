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
  }),
  similarMemories: async () => [],
  memoryReceipts: async () => [],
}));
const { MemoryDetail } = await import('./memory-detail');
afterEach(cleanup);

function Opened() {
  const [id, setId] = useState('one');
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
