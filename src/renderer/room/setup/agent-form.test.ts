import { expect, it } from 'vitest';
import { testMachine } from '../../testing/machine';
import { faceForName } from '../../widgets/faces/face-tables';
import {
  type AgentForm,
  folderOf,
  newAgentForm,
  signInsOffered,
  withBackend,
  withFolder,
  withName,
  withRepo,
  withRunnableBackend,
  withRuntime,
  withWorkspace,
  workspacesOffered,
} from './agent-form';

const REPO = 'https://github.com/acme/widget';

it.each([
  ['a folder', { defaultRepoPath: '/code' }, 'folder'],
  ['a repository', { defaultRepoUrl: REPO }, 'github'],
  ['both', { defaultRepoPath: '/code', defaultRepoUrl: REPO }, 'github'],
  ['a folder, in the cloud', { defaultRuntime: 'cloud', defaultRepoPath: '/code' }, 'github'],
  ['nothing', {}, 'github'],
] as const)('opens on what the room has: %s', (_, defaults, workspace) => {
  expect(newAgentForm(defaults).workspace).toBe(workspace);
});

it('gives the face of the name until one is chosen', () => {
  const named = withName(newAgentForm({}), 'backend');
  expect(named.face).toEqual(faceForName('b'));
  const chosen = { ...named, face: faceForName('z'), faceTouched: true };
  expect(withName(chosen, 'frontend').face).toEqual(faceForName('z'));
});

it('begins with a tool that a machine has, until one is chosen', () => {
  const has = (...ids: ('cursor' | 'claude' | 'codex')[]) =>
    testMachine(ids.join('-'), { agents: ids.map((id) => ({ id, label: id, installed: true })) });
  const first = newAgentForm({});
  const harness = (form: AgentForm, ...machines: ReturnType<typeof has>[]) =>
    withRunnableBackend(form, machines).backend;
  expect(harness(first)).toBe('cursor');
  expect(harness(first, has('codex'), has('cursor'))).toBe('cursor');
  expect(harness(first, has('codex', 'claude'))).toBe('claude-code');
  expect(harness(first, { ...has('claude'), online: false })).toBe('cursor');
  expect(harness({ ...first, backendTouched: true }, has('codex'))).toBe('cursor');
  expect(harness(withRuntime(first, 'cloud'), has('codex'))).toBe('cursor');
  // Nothing changes under the hands of somebody who has begun.
  expect(harness(withRunnableBackend(first, [has('codex')]), has('codex', 'cursor'))).toBe('codex');
});

/** Where each step of a person leaves sign-in and workspace. */
const steps = (form: AgentForm, ...changes: ((form: AgentForm) => AgentForm)[]) =>
  changes.reduce<[AgentForm, string[]]>(
    ([now, seen], change) => {
      const next = change(now);
      return [next, [...seen, `${next.authMode} ${next.workspace}`]];
    },
    [form, []],
  )[1];

it('keeps the way to sign in and the workspace possible with every switch', () => {
  const seen = steps(
    newAgentForm({}),
    (form) => withRuntime(form, 'cloud'),
    (form) => withWorkspace(form, 'none'),
    (form) => withBackend(form, 'claude-code'),
    (form) => withRuntime(form, 'local'),
    (form) => withBackend(form, 'cursor'),
    (form) => withRuntime(form, 'cloud'),
    (form) => withRuntime(form, 'local'),
  );
  expect(seen).toEqual([
    'server github',
    'server none',
    'server github',
    'cli github',
    'cli github',
    'server github',
    'server github',
  ]);
  for (const runtime of ['local', 'cloud'] as const) {
    for (const backend of ['cursor', 'codex'] as const) {
      const form = withBackend(withRuntime(newAgentForm({}), runtime), backend);
      expect(signInsOffered(form)).toContain(form.authMode);
      expect(workspacesOffered(form)).toContain(form.workspace);
    }
  }
});

it('works in a repository or in a folder, never in both', () => {
  const both = newAgentForm({ defaultRepoPath: '/code', defaultRepoUrl: REPO });
  expect(withWorkspace(both, 'folder')).toMatchObject({ repoPath: '/code', repoUrl: '' });
  expect(withFolder(both, '/other')).toMatchObject({ repoPath: '/other', repoUrl: '' });
  const choice = { url: REPO, fullName: 'acme/widget', private: true, defaultBranch: 'trunk', sources: [] };
  expect(withRepo(both, choice)).toMatchObject({ repoPath: '', repoUrl: REPO, startingRef: 'trunk' });
});

it('offers the session’s folder only on the machine that has it', () => {
  const form = newAgentForm({ defaultRepoPath: '/code', defaultMachineId: 'studio' });
  const on = (machineId: string, from = form) => folderOf({ ...from, machineId });
  expect([on('studio'), on('laptop')]).toEqual(['/code', '']);
  const chosen = withFolder({ ...form, machineId: 'laptop' }, '/own');
  expect([on('studio', chosen), on('laptop', chosen)]).toEqual(['', '/own']);
});
