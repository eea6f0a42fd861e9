import { useSyncExternalStore } from 'react';
import { AGENT_BACKENDS, type AgentBackendKind } from '../../common/agent-tools';
import type { AgentRuntime } from '../../common/rooms';
import { listen } from '../lib/listen';
import { readStored, readStoredJson, tryWriteStored } from '../lib/page-storage';

const ONBOARDING_CHANGE_EVENT = 'nuvra:onboarding-change';
const MAX_PROMPT = 4000;

const ONBOARDING_TASKS = [
  {
    id: 'understand',
    title: 'Understand a codebase',
    description: 'Get a guided overview, with the files that matter.',
    prompt:
      'Explain how this repository is organized. Identify the main entry points, trace one important user flow, and suggest which files I should read first. Do not change any files.',
  },
  {
    id: 'investigate',
    title: 'Investigate a bug',
    description: 'Find likely causes and propose a focused fix.',
    prompt:
      'Investigate this bug: [describe what happens and what you expected]. Trace the relevant code, explain the likely cause, and propose a fix before making changes.',
  },
  {
    id: 'build',
    title: 'Build a small change',
    description: 'Turn a clear goal into a reviewable change.',
    prompt:
      'Implement this small change: [describe the change]. First inspect the relevant code and explain your approach. Keep changes focused and run the appropriate checks.',
  },
  { id: 'custom', title: 'Write my own task', description: 'Bring a question or a goal of your own.', prompt: '' },
] as const;

/** A person's first task: what it is, where it runs and how far it has come. */
export interface OnboardingDraft {
  version: 1;
  step: 'welcome' | 'task' | 'connect';
  taskId: (typeof ONBOARDING_TASKS)[number]['id'];
  prompt: string;
  /** "personal", or the id of a team. */
  workspace: string;
  backend: AgentBackendKind;
  runtime: AgentRuntime;
  repoUrl: string;
  branch: string;
  useRepo: boolean;
  repoPath?: string;
  repoSource?: 'github' | 'folder';
  machineId?: string | null;
  executionChosen?: boolean;
  roomId?: string;
  agentId?: string;
  launchState?: 'pending' | 'sending' | 'sent';
  startedAt?: number;
  /** When the first result was seen. */
  completedAt?: number;
  guideDismissed?: boolean;
}

type Check = (value: unknown) => boolean;
const isText: Check = (value) => typeof value === 'string';
const isFlag: Check = (value) => typeof value === 'boolean';
const oneOf =
  (...allowed: unknown[]): Check =>
  (value) =>
    allowed.includes(value);
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);

const FIELDS: Record<keyof OnboardingDraft, Check> = {
  version: oneOf(1),
  step: oneOf('welcome', 'task', 'connect'),
  taskId: oneOf(...ONBOARDING_TASKS.map(({ id }) => id)),
  prompt: (value) => typeof value === 'string' && value.length <= MAX_PROMPT,
  workspace: isText,
  backend: oneOf(...AGENT_BACKENDS),
  runtime: oneOf('local', 'cloud'),
  repoUrl: isText,
  branch: isText,
  useRepo: isFlag,
  repoPath: optional(isText),
  repoSource: optional(oneOf('github', 'folder')),
  machineId: optional((value) => value === null || isText(value)),
  executionChosen: optional(isFlag),
  roomId: optional(isText),
  agentId: optional(isText),
  launchState: optional(oneOf('pending', 'sending', 'sent')),
  startedAt: optional(Number.isFinite),
  completedAt: optional(Number.isFinite),
  guideDismissed: optional(isFlag),
};

export const newOnboardingDraft = (): OnboardingDraft => ({
  version: 1,
  step: 'welcome',
  taskId: 'understand',
  prompt: ONBOARDING_TASKS[0].prompt,
  workspace: 'personal',
  backend: 'cursor',
  runtime: 'cloud',
  repoUrl: '',
  branch: 'main',
  useRepo: true,
});

/** A copy without anything that a draft doesn't hold. */
const persistedDraft = (draft: OnboardingDraft): OnboardingDraft =>
  Object.fromEntries(Object.entries(draft).filter(([field]) => Object.hasOwn(FIELDS, field))) as OnboardingDraft;

const validDraft = (value: unknown): value is OnboardingDraft =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(FIELDS).every(([field, check]) => check((value as Record<string, unknown>)[field]));

/** By person. `text` is what storage held when the draft was last read or written. */
const cache = new Map<string, { draft: OnboardingDraft; text: string | null; isUnsaved?: boolean }>();
const keyOf = (userId: string) => `nuvra:onboarding:v1:${userId}`;

/** The same object for as long as the draft is the same. A damaged stored one is ignored. */
export function readOnboardingDraft(userId: string): OnboardingDraft {
  const cached = cache.get(userId);
  const text = readStored(keyOf(userId));
  if (cached && (cached.isUnsaved || cached.text === text)) return cached.draft;
  const stored = readStoredJson(keyOf(userId));
  const draft = validDraft(stored) ? persistedDraft(stored) : (cached?.draft ?? newOnboardingDraft());
  cache.set(userId, { draft, text });
  return draft;
}

/** One that can't be stored lives on in this window. */
export function writeOnboardingDraft(userId: string, given: OnboardingDraft): void {
  const draft = persistedDraft(given);
  const text = JSON.stringify(draft);
  cache.set(userId, { draft, text, isUnsaved: !tryWriteStored(keyOf(userId), text) });
  window.dispatchEvent(new Event(ONBOARDING_CHANGE_EVENT));
}

const subscribe = (changed: () => void) => listen(window, { [ONBOARDING_CHANGE_EVENT]: changed, storage: changed });

/** Follows the writes of this window and of the others. */
export const useOnboardingDraft = (userId: string | null | undefined): OnboardingDraft | null =>
  useSyncExternalStore(subscribe, () => (userId ? readOnboardingDraft(userId) : null));
