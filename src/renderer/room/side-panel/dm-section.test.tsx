// @vitest-environment jsdom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { TeamNavValue } from '../spaces/team-nav';

installDesktop();
vi.mock('./use-room-navigation', () => ({ useRoomNavigation: () => ({}) }));
const { changeRoomDraft, draftKey } = await import('../context/drafts');
const { DmSection } = await import('./dm-section');

test('a message to somebody who has left can be read, and brought back after it was discarded', () => {
  changeRoomDraft(draftKey('', 'team', 'dm:bob'), () => ({ text: 'Are you there?' }));
  const peer = { userId: 'ann', name: 'Ann', email: 'ann@example.com', unread: 0 };
  const nav = (unread: number) =>
    ({ dmOrgId: 'team', dm: { loaded: true, conversations: [{ ...peer, unread }] } }) as unknown as TeamNavValue;
  const { rerender } = render(<DmSection nav={nav(0)} />);
  screen.getByText('Are you there?');
  fireEvent.click(screen.getByRole('button', { name: 'Discard' }));
  expect(screen.queryByText('Are you there?')).toBeNull();
  // Somebody else writes meanwhile.
  rerender(<DmSection nav={nav(1)} />);
  fireEvent.click(screen.getByRole('button', { name: 'Undo' }));
  screen.getByText('Are you there?');
});
