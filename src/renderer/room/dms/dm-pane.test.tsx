// @vitest-environment jsdom
import { render, screen, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { DirectMessage } from '../../../common/room-events';
import { installDesktop } from '../../testing/desktop';
import { stubResizeObserver } from '../../testing/resize-observer';

installDesktop({});
vi.mock('../context/room-context', () => ({ useRoomContext: () => ({ userId: 'me', userName: 'Me' }) }));
vi.mock('../spaces/space-context', () => ({ useSpace: () => ({ avatarFor: () => ({ name: 'Me' }) }) }));
let messages: DirectMessage[] = [];
const peer = { userId: 'ann', name: 'Ann', email: 'ann@example.com' };
vi.mock('../spaces/team-nav', () => ({
  useTeamNav: () => ({ dmOrgId: 'team', dm: { openConversation: peer, openPeerId: 'ann', messages, error: '' } }),
}));
const { changeDraft, draftKey } = await import('../context/drafts');
const { RoomDmView } = await import('./dm-pane');

test('a direct message that was on its way when the window closed goes from the composer once it stands above', async () => {
  stubResizeObserver();
  const note = { id: 'n', sentence: 'Look whether it has arrived.', agentIds: [], passes: false, after: 5 };
  changeDraft(draftKey('me', 'team', 'dm:ann'), () => ({ text: 'Hello', notes: [note] }));
  const said = (createdAt: number, senderId = 'me') =>
    ({ id: `${senderId} ${createdAt}`, orgId: 'team', senderId, content: 'Hello', createdAt }) as DirectMessage;
  messages = [said(5), said(6, 'ann')];
  const { rerender } = render(<RoomDmView />);
  const text = () => screen.getByLabelText<HTMLTextAreaElement>('Message Ann').value;
  screen.getByText('Look whether it has arrived.');
  expect(text()).toBe('Hello');
  messages = [...messages, said(7)];
  rerender(<RoomDmView key="later" />);
  await waitFor(() => expect(text()).toBe(''));
  expect(screen.queryByText('Look whether it has arrived.')).toBeNull();
});
