// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { resolveAgentBackendProvider, resolveModelProvider } from './model-provider-logo';

// Several rows pin the order of the patterns: 'gpt-5-codex' also fits openai, and 'nuvra/glm-5'
// also fits zhipu. 'automatic' guards the rule that "auto" counts only as a whole id.
test.each([
  ['claude-sonnet-5', '', 'claude'],
  ['gpt-5-codex', '', 'codex'],
  ['gpt-5', '', 'openai'],
  ['gpt5', '', 'unknown'],
  ['o3-mini', '', 'openai'],
  ['kimi-k2', '', 'moonshot'],
  ['nuvra/glm-5', '', 'opencode'],
  ['nuvra/deepseek-v4', '', 'deepseek'],
  ['glm_5', '', 'zhipu'],
  ['auto', '', 'cursor'],
  ['auto', 'Claude Opus', 'claude'],
  ['automatic', '', 'unknown'],
  ['llama-4', '', 'unknown'],
])('%s %s is made by %s', (id, label, provider) => {
  expect(resolveModelProvider(id, label)).toBe(provider);
});

test('each agent tool wears its own mark', () => {
  // 'constructor' is a name that plain objects inherit, so looking it up without a check would
  // find a function.
  const tools = ['cursor', 'claude-code', 'codex', 'opencode', undefined, 'constructor'];
  expect(tools.map(resolveAgentBackendProvider)).toEqual([
    'cursor',
    'claude',
    'codex',
    'opencode',
    'unknown',
    'unknown',
  ]);
});
