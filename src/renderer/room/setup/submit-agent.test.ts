// @vitest-environment jsdom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { testMachine } from '../../testing/machine';
import { lastMachine } from '../../widgets/machines/machine-choice';
import { type AgentForm, newAgentForm } from './agent-form';
import { keyStatus } from './key-status';
import { type AgentPlace, agentRequest, submitAgent } from './submit-agent';

const { prepareMachineRepo, addRoomAgent, validateAgentScope } = vi.hoisted(() => ({
  prepareMachineRepo: vi.fn(async () => '/work/acme-widget'),
  addRoomAgent: vi.fn(async () => ({ id: 'agent-1' })),
  validateAgentScope: vi.fn(async (): Promise<{ ok: boolean; error?: string }> => ({ ok: true })),
}));
vi.mock('../../api/machines', () => ({ prepareMachineRepo }));
vi.mock('../../api/rooms', () => ({ addRoomAgent, validateAgentScope }));

beforeEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
});

const REPO = 'https://github.com/Acme/Widget';
const form = (fields: Partial<AgentForm> = {}): AgentForm => ({
  ...newAgentForm({}),
  machineId: 'studio',
  repoPathOn: 'studio',
  repoUrl: `${REPO}/`,
  ...fields,
});
const place = (fields: Partial<AgentPlace> = {}): AgentPlace => ({
  roomId: 'room-1',
  orgId: 'org_a',
  machines: [testMachine('studio')],
  keys: keyStatus({ blaxelConfigured: true }),
  ...fields,
});
const wanted = () => true;

describe('why an agent can’t be added', () => {
  const cloud = { runtime: 'cloud', authMode: 'byok' } as const;
  const onlyCodex = [testMachine('studio', { agents: [{ id: 'codex', label: 'Codex', installed: true }] })];

  it.each<[string, Partial<AgentForm>, Partial<AgentPlace>]>([
    ['Pick an online machine that has Cursor installed', {}, { machines: onlyCodex }],
    [
      'No machine is online — open the Nuvra desktop app or run `nuvra start` on a computer',
      {},
      { machines: [testMachine('studio', { online: false })] },
    ],
    ['Pick a GitHub repository from the list, or paste an https://github.com/owner/repo URL', { repoUrl: '' }, {}],
    ['Choose a GitHub repo or a folder — not both', { repoPath: '/code' }, {}],
    ['The name can have at most 80 characters.', { label: 'b'.repeat(81) }, {}],
    ['Pick the folder this agent should work in', { workspace: 'folder', repoPath: ' ' }, {}],
    ['Pick a GitHub repo to clone, or a folder already on the machine', { workspace: 'none' }, {}],
    [
      'Cloud Codex needs a GitHub repo. Use Cursor for a no-repo agent.',
      { ...cloud, backend: 'codex', workspace: 'none' },
      {},
    ],
    [
      'This server runs no cloud agents. Whoever runs it can allow them with NUVRA_HOST_AGENTS=1',
      { ...cloud, backend: 'opencode' },
      { keys: keyStatus({}) },
    ],
    ['Set a shared Anthropic key in Team settings, or paste your key', { ...cloud, backend: 'claude-code' }, {}],
    ['Paste your OpenAI API key for Codex', { ...cloud, backend: 'codex' }, { orgId: 'pers_1' }],
    [
      'Paste your Cursor API key (or reuse the one saved from a previous session)',
      { authMode: 'byok', apiKey: ' ' },
      {},
    ],
    [
      'The team Cursor key is not configured — set it in Team settings or use BYOK',
      { ...cloud, authMode: 'server' },
      {},
    ],
  ])('%s', async (text, fields, more) => {
    expect(await submitAgent(form(fields), place(more), wanted)).toMatchObject({ refusal: { text } });
    expect(prepareMachineRepo).not.toHaveBeenCalled();
    expect(addRoomAgent).not.toHaveBeenCalled();
  });

  it('passes on who works in the folder already, and asks nobody about a cloud agent', async () => {
    validateAgentScope.mockResolvedValue({ ok: false, error: 'Backend already works there.' });
    const scoped = form({ scopePath: ' backend/ ' });
    expect(await submitAgent(scoped, place(), wanted)).toEqual({ refusal: { text: 'Backend already works there.' } });
    expect(validateAgentScope).toHaveBeenCalledWith('room-1', 'backend/');
    const inCloud = { ...scoped, ...cloud, backend: 'opencode' } as const;
    expect(await submitAgent(inCloud, place(), wanted)).toEqual({ agentId: 'agent-1' });
    validateAgentScope.mockResolvedValue({ ok: true });
  });

  it.each<[string, Partial<AgentForm>, Parameters<typeof keyStatus>[0]]>([
    ['a plan', { backend: 'claude-code' }, { userClaudeAuthMode: 'subscription' }],
    ['a shared key', { backend: 'codex' }, { orgOpenaiKeyConfigured: true }],
    ['a saved key', { backend: 'cursor' }, { userByokConfigured: true }],
    ['a typed key', { backend: 'codex', openaiApiKey: 'sk-1' }, {}],
    ['free models', { backend: 'opencode' }, {}],
  ])('is nothing with %s', async (_, fields, answer) => {
    const keys = keyStatus({ ...answer, blaxelConfigured: true });
    expect(await submitAgent(form({ ...cloud, ...fields }), place({ keys }), wanted)).toEqual({ agentId: 'agent-1' });
  });

  it('is the missing key when the plan is not the host’s', async () => {
    const keys = keyStatus({ userClaudeAuthMode: 'subscription', blaxelConfigured: true }, false);
    expect(await submitAgent(form({ ...cloud, backend: 'claude-code' }), place({ keys }), wanted)).toMatchObject({
      refusal: { text: expect.stringMatching(/Anthropic/) },
    });
  });
});

it('prepares the repository on the machine, adds the agent in that folder and remembers the machine', async () => {
  const done = await submitAgent(form({ startingRef: ' ' }), place(), wanted);
  expect(done).toEqual({ agentId: 'agent-1' });
  expect(prepareMachineRepo).toHaveBeenCalledWith('studio', { repoUrl: REPO, startingRef: 'main', orgId: 'org_a' });
  expect(addRoomAgent).toHaveBeenCalledWith(
    'room-1',
    expect.objectContaining({ label: 'Agent', machineId: 'studio', repoPath: '/work/acme-widget' }),
  );
  expect(lastMachine()).toBe('studio');
});

it('adds nothing when the repository can’t be prepared, or when the person gave up meanwhile', async () => {
  prepareMachineRepo.mockRejectedValueOnce(new Error('No such branch.'));
  await expect(submitAgent(form(), place(), wanted)).rejects.toThrow('No such branch.');
  expect(await submitAgent(form(), place(), () => false)).toBeNull();
  expect(addRoomAgent).not.toHaveBeenCalled();
  expect(lastMachine()).toBeNull();
});

it('sends what belongs to the chosen way, and only that', () => {
  const sent = (fields: Partial<AgentForm>, folder = '') =>
    JSON.parse(JSON.stringify(agentRequest(form({ apiKey: ' k ', anthropicApiKey: 'a', ...fields }), folder)));
  const common = { label: 'Agent', authMode: 'server', modelId: 'auto', planMode: false, seedContext: true };
  const cloud = { runtime: 'cloud', authMode: 'server' } as const;

  expect(sent({ ...cloud, scopePath: 'x' })).toEqual({
    ...common,
    ...{ face: expect.anything(), backend: 'cursor', runtime: 'cloud', apiKey: 'k', hasRepo: true },
    ...{ repoUrl: REPO, startingRef: 'main', autoCreatePR: true },
  });
  expect(sent({ ...cloud, workspace: 'none' })).toEqual({
    ...common,
    ...{ face: expect.anything(), backend: 'cursor', runtime: 'cloud', apiKey: 'k', hasRepo: false },
  });
  expect(sent({ backend: 'opencode', authMode: 'server', scopePath: ' src ' }, '/code')).toEqual({
    ...common,
    ...{ face: expect.anything(), backend: 'opencode', runtime: 'local', anthropicApiKey: 'a' },
    ...{ machineId: 'studio', repoPath: '/code', scopePath: 'src' },
  });
});
