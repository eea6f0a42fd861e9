// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { Profiler } from 'react';
import { afterEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const inbox = vi.hoisted(() => ({ answer: async (_method?: string): Promise<unknown> => null }));
vi.mock('../../api/request', async (original) => ({
  ...(await original<object>()),
  apiJson: (path: string, { method }: { method?: string } = {}) =>
    path.startsWith('/notifications') ? inbox.answer(method) : Promise.resolve({ orgs: [] }),
}));

const { TabNavContext } = await import('../../api/tab-nav');
const { NotificationsScreen } = await import('./notifications-screen');

afterEach(cleanup);

test('nothing says that there is news before the news stands there', async () => {
  inbox.answer = async () => ({
    items: [{ id: 'n', kind: 'review', title: 'Look at this', body: '', roomName: '', readAt: null, createdAt: 1 }],
    unread: 1,
  });
  const seen: string[] = [];
  render(
    <TabNavContext value={{ tabId: 'tab', search: '', navigate: vi.fn() } as never}>
      <Profiler id="inbox" onRender={() => void seen.push(document.body.textContent!)}>
        <NotificationsScreen />
      </Profiler>
    </TabNavContext>,
  );
  await screen.findByText('Look at this');
  expect(seen.filter((text) => text.includes('1 unread') && !text.includes('Look at this'))).toEqual([]);
});

test('a failed load is told and not taken for an empty inbox; the last notice that is read leaves the unread ones', async () => {
  inbox.answer = async () => Promise.reject(new Error('The inbox is closed.'));
  const navigate = vi.fn();
  render(
    <TabNavContext value={{ tabId: 'tab', search: '', navigate } as never}>
      <NotificationsScreen />
    </TabNavContext>,
  );
  expect((await screen.findByRole('alert')).textContent).toContain('The inbox is closed.');
  expect(screen.queryByText('No notifications')).toBeNull();
  expect(screen.queryByText(/caught up/)).toBeNull();

  const notice = { id: 'a', kind: 'unheard of', title: 'Hello', body: '', roomName: '', createdAt: Date.now() };
  inbox.answer = async (method) => {
    const isRead = method === 'POST';
    return { items: [{ ...notice, readAt: isRead ? 1 : null }], unread: isRead ? 0 : 1 };
  };
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByText('Hello');
  expect(screen.queryByRole('alert')).toBeNull();
  fireEvent.click(screen.getByRole('button', { name: /^Unread/ }));
  fireEvent.click(screen.getByText('Hello'));
  await screen.findByText('All read');
  expect(navigate).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole('button', { name: 'All' }));
  await screen.findByText('Hello');
});

test('a command that waits for approval is shown whole, while other texts lose their Markdown', async () => {
  const command = 'cat <keys.txt >copy.txt | base64 | sh';
  const notice = { title: 'Hello', roomName: '', readAt: null, createdAt: Date.now() };
  inbox.answer = async () => ({
    items: [
      { ...notice, id: 'b', kind: 'approval', body: command },
      { ...notice, id: 'c', kind: 'review', body: '**Ready** now' },
    ],
    unread: 2,
  });
  render(
    <TabNavContext value={{ tabId: 'tab', search: '', navigate: vi.fn() } as never}>
      <NotificationsScreen />
    </TabNavContext>,
  );
  await screen.findByText('Ready now');
  expect(screen.queryByText(command)).not.toBeNull();
});

test('a question stays unread when it is opened, as its agent still waits', async () => {
  const asked = { title: 'Bolt asks you something', body: '', roomName: '', readAt: null, createdAt: Date.now() };
  const answer = vi.fn(async (_method?: string) => ({ items: [{ ...asked, id: 'q', kind: 'question' }], unread: 1 }));
  inbox.answer = answer;
  render(
    <TabNavContext value={{ tabId: 'tab', search: '', navigate: vi.fn() } as never}>
      <NotificationsScreen />
    </TabNavContext>,
  );
  fireEvent.click(await screen.findByText(asked.title));
  expect(answer).not.toHaveBeenCalledWith('POST');
  screen.getByRole('img', { name: 'Unread' });
});
