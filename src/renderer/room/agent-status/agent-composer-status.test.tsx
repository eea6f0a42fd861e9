// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AgentUsage, IntegrationJob, RoomAgent } from '../../../common/rooms';

const git = vi.hoisted(() => ({
  fetchWorkspaceGit: vi.fn(),
  checkoutWorkspaceGit: vi.fn(),
  createWorkspaceGitBranch: vi.fn(),
}));
vi.mock('../../api/agent-workspace', () => git);
const room = vi.hoisted(() => ({
  canWork: true,
  agents: [] as object[],
  pendingApprovals: [] as { agentId: string }[],
}));
vi.mock('../context/room-context', () => ({ useRoomValue: (select: (view: typeof room) => unknown) => select(room) }));

const { Toasts } = await import('../../kit/toast');
const { AgentComposerStatus } = await import('./agent-composer-status');
const { contextUsage } = await import('./context-usage');
const { integrateButtonState } = await import('./integrate-button-state');
const { publishWorkspaceGit, subscribeWorkspaceGit } = await import('./workspace-git');

const agent = (more: Partial<RoomAgent> = {}): RoomAgent => ({
  id: 'a',
  roomId: 'r',
  label: 'Agent',
  backend: 'codex',
  runtime: 'local',
  status: 'idle',
  planMode: false,
  repoPath: '/work',
  branch: 'main',
  createdBy: 'u',
  ...more,
});

const chip = () => screen.queryByTitle('Switch branch');
const settle = () => act(async () => {});
const options = () => screen.getAllByRole('option').map(({ textContent }) => textContent);

beforeEach(() => {
  git.fetchWorkspaceGit.mockReset().mockResolvedValue({ branch: 'main', branches: ['zeta', 'main', 'alpha'] });
  git.checkoutWorkspaceGit.mockReset();
  git.createWorkspaceGitBranch.mockReset();
  Object.assign(room, { canWork: true, agents: [], pendingApprovals: [] });
});
afterEach(cleanup);

test('the branch follows the folder, the record and what is switched elsewhere in the window', async () => {
  room.agents = [agent({ id: 'other', repoPath: '/else' }), agent({ id: 'in-the-same-folder' })];
  git.fetchWorkspaceGit.mockResolvedValue({ branch: 'from-folder', branches: [] });
  const { rerender } = render(<AgentComposerStatus agent={agent()} />);
  expect(chip()?.textContent).toBe('main');
  await settle();
  expect(chip()?.textContent).toBe('from-folder');

  act(() => {
    publishWorkspaceGit('r', 'other', 'theirs');
    publishWorkspaceGit('other', 'a', 'theirs');
  });
  expect(chip()?.textContent).toBe('from-folder');
  act(() => publishWorkspaceGit('r', 'a', null));
  expect(chip()).toBeNull();
  act(() => publishWorkspaceGit('r', 'in-the-same-folder', 'shared'));
  expect(chip()?.textContent).toBe('shared');

  // The end of a run looks again; a switch meanwhile is newer than what that look finds.
  let answer = (_: object) => {};
  git.fetchWorkspaceGit.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  rerender(<AgentComposerStatus agent={agent({ status: 'running' })} />);
  act(() => publishWorkspaceGit('r', 'a', 'switched'));
  answer({ branch: 'before', branches: [] });
  await settle();
  expect(chip()?.textContent).toBe('switched');

  rerender(<AgentComposerStatus agent={agent({ status: 'running', branch: 'recorded' })} />);
  expect(chip()?.textContent).toBe('recorded');
});

test('who can’t switch the branch only reads its name', async () => {
  room.canWork = false;
  render(<AgentComposerStatus agent={agent()} />);
  await settle();
  expect([screen.getByText('main').tagName, chip()]).toEqual(['SPAN', null]);
});

test('a cloud agent without a repository has no branch and, before its first run, no line at all', () => {
  const { container } = render(<AgentComposerStatus agent={agent({ runtime: 'cloud', hasRepo: false })} />);
  expect(container.textContent).toBe('');
  expect(git.fetchWorkspaceGit).not.toHaveBeenCalled();
});

test('branches are found, switched and made; a refusal leaves the menu open', async () => {
  const user = userEvent.setup();
  const heard = vi.fn();
  const unsubscribe = subscribeWorkspaceGit(heard);
  render(<AgentComposerStatus agent={agent()} />);
  await settle();
  await user.click(chip()!);
  expect(options()).toEqual(['main', 'alpha', 'zeta']);

  await user.click(screen.getByRole('option', { name: 'main' }));
  expect(git.checkoutWorkspaceGit).not.toHaveBeenCalled();
  git.checkoutWorkspaceGit.mockRejectedValueOnce(new Error('Your changes would be lost.'));
  await user.keyboard('ALP');
  await user.click(screen.getByRole('option', { name: 'alpha' }));
  expect(screen.getByRole('alert').textContent).toBe('Your changes would be lost.');
  expect(chip()?.textContent).toBe('main');

  git.createWorkspaceGitBranch.mockResolvedValueOnce({ branch: 'beta', branches: [] });
  await user.click(screen.getByRole('button', { name: 'Create Branch' }));
  await user.clear(screen.getByPlaceholderText('new-branch-name'));
  await user.type(screen.getByPlaceholderText('new-branch-name'), ' beta {Enter}');
  expect(git.createWorkspaceGitBranch).toHaveBeenCalledWith('r', 'a', 'beta');
  expect(screen.queryByRole('listbox')).toBeNull();
  expect(chip()?.textContent).toBe('beta');
  expect(heard).toHaveBeenLastCalledWith({ roomId: 'r', agentId: 'a', branch: 'beta' });
  unsubscribe();
});

test('while the room is asked about a switch the menu is out of the way, and a failure is told all the same', async () => {
  const user = userEvent.setup();
  const page = () => (
    <>
      <AgentComposerStatus agent={agent()} />
      <Toasts />
    </>
  );
  const { rerender } = render(page());
  await settle();
  let refuse = (_: Error) => {};
  git.checkoutWorkspaceGit.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)));
  await user.click(chip()!);
  await user.click(screen.getByRole('option', { name: 'alpha' }));
  expect(screen.queryByRole('listbox')).not.toBeNull();

  room.pendingApprovals = [{ agentId: 'a' }];
  rerender(page());
  expect(screen.queryByRole('listbox')).toBeNull();
  refuse(new Error('Your changes would be lost.'));
  await settle();
  expect(screen.getByRole('status').textContent).toBe('Your changes would be lost.');
  expect(chip()?.textContent).toBe('main');
});

const usage = (more: Partial<AgentUsage> = {}): AgentUsage => ({
  inputTokens: 5000,
  outputTokens: 300,
  cacheReadTokens: 30_000,
  cacheWriteTokens: 10_000,
  ...more,
});

test.each([
  [usage(), '45k context', 'Context 45k tokens · in 5k · cache 40k · out 300'],
  [
    usage({ contextWindowTokens: 200_000 }),
    '45k / 200k · 23%',
    'Context 45k tokens · of 200k · in 5k · cache 40k · out 300',
  ],
  [
    usage({ contextTokens: 250_000, contextWindowTokens: 200_000 }),
    '250k / 200k · 100%',
    'Context 250k tokens · of 200k · in 5k · cache 40k · out 300',
  ],
])('the gauge of %j reads "%s"', (given, label, details) => {
  expect(contextUsage(given)).toEqual({ label, details });
});

test('there is no gauge for an empty context', () => {
  expect(contextUsage(usage({ contextTokens: 0 }))).toBeNull();
  expect(contextUsage()).toBeNull();
});

test('one agent merges while the next one waits its turn', () => {
  const job: IntegrationJob = {
    status: 'running',
    sourceAgentId: 'a',
    queue: [{ sourceAgentId: 'b', sourceLabel: 'B' }],
  };
  expect(['a', 'b', 'c'].map((id) => integrateButtonState(id, job))).toEqual(['merging', 'queued', 'idle']);
  expect(integrateButtonState('b', { ...job, status: 'idle' })).toBe('idle');
});
