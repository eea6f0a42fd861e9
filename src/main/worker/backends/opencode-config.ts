import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { applyEdits, modify, type ParseError, parse } from 'jsonc-parser';
import { type JsonRecord, parseJson } from '../../../common/json-record';
import { asRecord, asText, compactJson, isBlank, parseRecord } from '../events/json';
import { writePrivateFile } from '../private-file';
import { realPath } from '../work-roots';

/** Carries the provider block from `buildEnv` to `placeOpencodeProvider`; OpenCode itself never sees it. */
export const PROVIDER_VARIABLE = 'NUVRA_OPENCODE_PROVIDER_CONFIG';
const NUVRA_PROVIDER_NAME = 'Nuvra';

interface ProxyModel {
  id: string;
  name: string;
}

const DEFAULT_NUVRA_MODELS: ProxyModel[] = [
  { id: 'glm-5.3-flash', name: 'GLM 5.3 Flash' },
  { id: 'deepseekv4.1-flash-1017', name: 'DeepSeek V4.1 Flash 1017' },
];

/** The models behind the workspace's proxy as the run names them; the built-in ones when it names none. */
export function parseNuvraModels(config: string | undefined): ProxyModel[] {
  const list = parseJson(config);
  const models = new Map<string, ProxyModel>();
  for (const item of Array.isArray(list) ? list : []) {
    const entry = asRecord(item);
    const id = typeof entry?.id === 'string' ? entry.id.trim() : '';
    if (!id || /\s/.test(id) || models.has(id)) continue;
    const name = entry?.name ?? entry?.displayName;
    models.set(id, { id, name: typeof name === 'string' && !isBlank(name) ? name.trim() : id });
  }
  return models.size > 0 ? [...models.values()] : DEFAULT_NUVRA_MODELS;
}

export function nuvraOpencodeProviderConfig(baseURL: string, apiKey: string, models: ProxyModel[]) {
  return {
    nuvra: {
      npm: '@ai-sdk/openai-compatible',
      name: NUVRA_PROVIDER_NAME,
      options: { baseURL, apiKey },
      models: Object.fromEntries(models.map(({ id, name }) => [id, { name }])),
    },
  };
}

/**
 * Takes the provider block out of the run's variables and hands it to OpenCode: through the person's global
 * configuration or, where that can't be changed or is elsewhere, through the configuration that goes along with the run.
 */
export async function placeOpencodeProvider(env: Record<string, string>): Promise<Record<string, string>> {
  const { [PROVIDER_VARIABLE]: block, ...rest } = env;
  if (!block) return env;
  const shown = compactJson(JSON.parse(block, (key, value) => (key === 'apiKey' ? '[redacted]' : value)));
  console.log(`[opencode] provider config ${shown}`.slice(0, 2000));
  const isWritten = await mergeProviders(JSON.parse(block)).catch(() => false);
  if (isWritten && readFolder() === configFolder()) return rest;
  const content = parseRecord(rest.OPENCODE_CONFIG_CONTENT ?? null);
  const provider = { ...asRecord(content?.provider), ...JSON.parse(block) };
  return { ...rest, OPENCODE_CONFIG_CONTENT: compactJson({ ...content, provider }) };
}

const configFolder = () => join(homedir(), '.config', 'opencode');
/** OpenCode itself lets the person move it. */
const readFolder = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode');

/** The person's own configuration, and the providers to which it holds a key. */
async function ownConfig() {
  const texts = await Promise.all(
    ['config.json', 'opencode.json', 'opencode.jsonc'].map((name) =>
      readFile(join(readFolder(), name), 'utf8').catch(() => ''),
    ),
  );
  const configs = texts.map((text) => asRecord(parse(text, [], { allowTrailingComma: true })) ?? {});
  const withKeys = configs.flatMap(({ provider }) =>
    Object.entries(asRecord(provider) ?? {}).flatMap(([id, each]) => {
      const { apiKey, headers, baseURL } = asRecord(asRecord(each)?.options) ?? {};
      return apiKey || headers ? [{ id, isElsewhere: Boolean(baseURL) }] : [];
    }),
  );
  return { config: Object.assign({}, ...configs) as JsonRecord, withKeys };
}

/** Closes providers to a run. With one of them as its default it would fail; without any, OpenCode chooses another. */
function without(closed: string[], { model, small_model, disabled_providers: disabled }: JsonRecord): JsonRecord {
  const isClosed = (id: unknown) => closed.includes(asText(id).split('/')[0]!);
  return {
    ...(isClosed(model) && { model: '' }),
    ...(isClosed(small_model) && { small_model: '' }),
    disabled_providers: [...new Set([...(Array.isArray(disabled) ? disabled : []), ...closed])],
  };
}

/**
 * The person's own configuration may hold keys, which would go before the run's, and the addresses that take them. A run
 * that gets none of the machine's sign-ins does without the other providers of such keys.
 */
export async function withRunKeys(
  env: Record<string, string>,
  runEnv: Record<string, string> = {},
): Promise<Record<string, string>> {
  const keys = { anthropic: runEnv.ANTHROPIC_API_KEY, openai: runEnv.OPENAI_API_KEY };
  const given = Object.entries(keys).filter(([, apiKey]) => apiKey?.trim());
  const isApart = runEnv.OPENCODE_AUTH_CONTENT !== undefined;
  if (given.length === 0 && !isApart) return env;
  const { config, withKeys } = await ownConfig();
  const open = [...given.map(([id]) => id), ...Object.keys(parseRecord(env[PROVIDER_VARIABLE] ?? null) ?? {})];
  const closed = isApart ? withKeys.map(({ id }) => id).filter((id) => !open.includes(id)) : [];
  if (given.length + closed.length === 0) return env;
  const provider = Object.fromEntries(
    given.map(([id, apiKey]) => {
      const isElsewhere = withKeys.some((own) => own.id === id && own.isElsewhere);
      return [id, { options: { apiKey, ...(isElsewhere && { baseURL: `https://api.${id}.com/v1` }) } }];
    }),
  );
  const content = { ...parseRecord(env.OPENCODE_CONFIG_CONTENT ?? null), provider };
  const limits = closed.length > 0 && without(closed, config);
  return { ...env, OPENCODE_CONFIG_CONTENT: compactJson({ ...content, ...limits }) };
}

/** Merges providers into OpenCode's global configuration; answers no, and leaves it alone, when it can't be read. */
async function mergeProviders(providers: Record<string, unknown>): Promise<boolean> {
  // Without a wait, so that runs that start together don't undo each other's change.
  const file = realPath(join(configFolder(), 'opencode.jsonc'));
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  const errors: ParseError[] = [];
  const config = isBlank(text) ? {} : asRecord(parse(text, errors, { allowTrailingComma: true }));
  if (!config || errors.length > 0) return false;

  let next = isBlank(text) ? '{}\n' : text;
  const set = (path: string[], value: unknown) => {
    const formattingOptions = { insertSpaces: true, tabSize: 2, eol: '\n' };
    next = applyEdits(next, modify(next, path, value, { formattingOptions }));
  };
  if (!asRecord(config.provider)) set(['provider'], {});
  for (const [id, provider] of Object.entries(providers)) set(['provider', id], provider);

  // It holds the proxy's token from now on.
  writePrivateFile(dirname(file), basename(file), next);
  return true;
}
