// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { RoomAgent } from '../../../common/rooms';
import { installDesktop } from '../../testing/desktop';
import { agent } from '../../testing/room-server';

installDesktop();
const room = vi.hoisted(() => ({ agents: [] as RoomAgent[], visibleIds: [''], selectedAgentId: '' }));
vi.mock('../context/room-context', () => ({
  useRoomContext: () => ({ ...room, handleHideSplitAgent: () => {} }),
  useRoomValue: () => '',
}));
vi.mock('./agent-pane', () => ({
  AgentPane: ({ agent, onEnlarge }: { agent: RoomAgent; onEnlarge: () => void }) => (
    <button type="button" onClick={onEnlarge}>
      {agent.id}
    </button>
  ),
}));
const { AgentSplitGrid } = await import('./agent-split-grid');
afterEach(cleanup);

test('while one pane is enlarged, the agent that the person turns to takes its place', () => {
  Object.assign(room, {
    agents: ['a', 'b', 'c'].map((id) => agent(id)),
    visibleIds: ['a', 'b', 'c'],
    selectedAgentId: 'a',
  });
  const { rerender } = render(<AgentSplitGrid />);
  const shown = (change: Partial<typeof room> = {}) => {
    Object.assign(room, change);
    rerender(<AgentSplitGrid />);
    return screen.getAllByRole('button').map(({ textContent }) => textContent);
  };
  expect(shown({ selectedAgentId: 'b' })).toEqual(['a', 'b', 'c']);
  fireEvent.click(screen.getByText('b'));
  expect(shown()).toEqual(['b']);
  expect(shown({ selectedAgentId: 'c' })).toEqual(['c']);
  // Closing it leads back to the others.
  expect(shown({ visibleIds: ['a', 'b'], selectedAgentId: 'a' })).toEqual(['a', 'b']);
});
