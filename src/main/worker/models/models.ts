import { CLAUDE_MODELS, CODEX_MODELS } from '../../../common/agent-models';
import { knownBackend } from '../../../common/agent-tools';
import type { AgentBackendKind, ModelOption } from '../../../common/worker';
import type { CliFailure } from '../process';
import { execTool } from '../tool-process';
import {
  mergeModelLists,
  parseAnthropicModels,
  parseCodexModels,
  parseCursorModels,
  parseOpenaiModels,
  parseOpencodeModels,
} from './model-lists';

/** For an OpenCode that can't be asked. */
const OPENCODE_MODELS: ModelOption[] = [
  { id: 'auto', displayName: 'Auto', description: "Use the CLI's configured default model" },
  {
    id: 'anthropic/claude-sonnet-4-5',
    displayName: 'Claude Sonnet 4.5',
    description: 'Anthropic — default OpenCode coding model',
  },
  {
    id: 'anthropic/claude-opus-4-1',
    displayName: 'Claude Opus 4.1',
    description: 'Anthropic — strongest model for autonomous coding',
  },
  { id: 'openai/gpt-5-codex', displayName: 'GPT-5 Codex', description: 'OpenAI — Codex coding model' },
  { id: 'openai/gpt-5', displayName: 'GPT-5', description: 'OpenAI — general reasoning and coding' },
];

/** The models that an agent tool of this machine can use. Only Cursor's list can fail: the others have a fixed part. */
export function listModels(backend: AgentBackendKind): Promise<ModelOption[]> {
  return LISTS[knownBackend(backend)]();
}

const LISTS: Record<AgentBackendKind, () => Promise<ModelOption[]>> = {
  cursor: cursorModels,
  'claude-code': async () => mergeModelLists(CLAUDE_MODELS, await anthropicModels()),
  codex: async () => mergeModelLists(CODEX_MODELS, ...(await Promise.all([codexModels(), openaiModels()]))),
  opencode: opencodeModels,
};

async function cursorModels(): Promise<ModelOption[]> {
  const answer = await ask('cursor', ['agent', '--list-models'], 60_000);
  if (answer.missing) throw new Error('cursor CLI not found. Install Cursor and ensure `cursor` is on PATH.');
  if (answer.failure && !answer.stdout) throw new Error(answer.failure);
  const models = parseCursorModels(answer.stdout);
  return models.length > 0 ? models : [{ id: 'auto', displayName: 'Auto' }];
}

async function codexModels(): Promise<ModelOption[]> {
  let failure = '`codex debug models` returned no output';
  for (const options of [[], ['--bundled']]) {
    const answer = await ask('codex', ['debug', 'models', ...options], 30_000);
    // Warnings beside the list would make it unreadable.
    const models = parseCodexModels(answer.stdout);
    if (models.length > 0) return models;
    if (!answer.failure && answer.stderr) return parseCodexModels(answer.stderr);
    failure = answer.failure ?? failure;
    if (answer.missing) {
      failure = 'codex CLI not found on PATH.';
      break;
    }
  }
  console.warn('[listModels] `codex debug models` failed:', failure);
  return [];
}

async function opencodeModels(): Promise<ModelOption[]> {
  const answer = await ask('opencode', ['models'], 60_000);
  const models = parseOpencodeModels(answer.failure ? answer.stdout : `${answer.stdout}\n${answer.stderr}`);
  if (models.length > 0) return [{ id: 'auto', displayName: 'Auto', description: 'CLI default' }, ...models];
  if (answer.failure && !answer.missing) console.warn('[listModels] `opencode models` failed:', answer.failure);
  return OPENCODE_MODELS;
}

interface ToolAnswer {
  stdout: string;
  stderr: string;
  /** Why the tool failed; it may have written its list all the same. */
  failure?: string;
  missing?: boolean;
}

async function ask(tool: AgentBackendKind, args: string[], timeout: number): Promise<ToolAnswer> {
  try {
    const env = { ...process.env, NO_COLOR: '1', FORCE_COLOR: '0', TERM: 'dumb' };
    const { stdout, stderr } = await execTool(tool, args, { env, timeout, maxBuffer: 16 * 1024 * 1024 });
    return { stdout: stdout.trim(), stderr: stderr.trim() };
  } catch (error) {
    const { code, message, stdout = '', stderr = '' } = error as Partial<CliFailure>;
    const failure = stderr.trim() || message || `Failed to run \`${[tool, ...args].join(' ')}\``;
    return { stdout: stdout.trim(), stderr: stderr.trim(), failure, missing: code === 'ENOENT' };
  }
}

/** What Anthropic offers to the key of this machine; nothing without one. */
async function anthropicModels(): Promise<ModelOption[]> {
  const key = process.env.ANTHROPIC_API_KEY?.trim();
  if (!key) return [];
  const base = baseUrl(process.env.ANTHROPIC_BASE_URL) ?? 'https://api.anthropic.com';
  const headers = { 'x-api-key': key, 'anthropic-version': '2023-06-01' };
  return vendorModels('Anthropic', `${base}/v1/models?limit=200`, headers, parseAnthropicModels);
}

async function openaiModels(): Promise<ModelOption[]> {
  const key = process.env.OPENAI_API_KEY?.trim() || process.env.CODEX_API_KEY?.trim();
  if (!key) return [];
  const base = baseUrl(process.env.OPENAI_BASE_URL) ?? 'https://api.openai.com';
  return vendorModels('OpenAI', `${base}/v1/models`, { Authorization: `Bearer ${key}` }, parseOpenaiModels);
}

/** A key belongs to the address that the person's tools use it with. */
function baseUrl(setting: string | undefined): string | null {
  return setting?.trim().replace(/\/+$/, '').replace(/\/v1$/, '') || null;
}

async function vendorModels(
  vendor: string,
  url: string,
  headers: Record<string, string>,
  parse: (answer: unknown) => ModelOption[],
): Promise<ModelOption[]> {
  try {
    const answer = await fetch(url, { headers, signal: AbortSignal.timeout(15_000) });
    if (!answer.ok) throw new Error(`${vendor} models request failed (${answer.status})`);
    return parse(await answer.json());
  } catch (error) {
    console.warn(`[listModels] ${vendor} catalog failed:`, (error as Error).message);
    return [];
  }
}
