/** The models of agent tools that are known without asking them. "auto" leaves the choice to the tool. */
import type { ModelOption } from './worker';

export const CLAUDE_MODELS: ModelOption[] = [
  {
    id: 'auto',
    displayName: 'Auto',
    description: "Claude Code default — omit --model and use the CLI's latest recommended model",
  },
  {
    id: 'sonnet',
    displayName: 'Sonnet',
    description: 'Latest Sonnet alias — daily driver, tracks the current generation',
  },
  { id: 'opus', displayName: 'Opus', description: 'Latest Opus alias — strongest model for autonomous coding' },
  { id: 'haiku', displayName: 'Haiku', description: 'Latest Haiku alias — fastest / cheapest for small edits' },
  { id: 'fable', displayName: 'Fable', description: 'Latest Fable alias — long autonomous sessions' },
];

export const CODEX_MODELS: ModelOption[] = [
  {
    id: 'auto',
    displayName: 'Auto',
    description: 'Codex CLI default — omit --model and use the latest recommended model',
  },
];
