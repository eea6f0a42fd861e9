import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { BackendBuildOptions } from '../backend';
import { OpencodeBackend } from './opencode';
import { parseNuvraModels, placeOpencodeProvider, withRunKeys } from './opencode-config';

let home = '';
let file = '';
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'opencode-home-'));
  file = join(home, '.config', 'opencode', 'opencode.jsonc');
  mkdirSync(join(home, '.config', 'opencode'), { recursive: true });
  vi.stubEnv('HOME', home);
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

const options = (env: Record<string, string>): BackendBuildOptions => ({
  prompt: 'Hi',
  modelId: '',
  sessionId: null,
  mode: 'agent',
  cwd: '/x',
  runDir: home,
  env,
});
const proxy = {
  NUVRA_MODEL_PROXY_URL: ' http://127.0.0.1/v1 ',
  NUVRA_MODEL_PROXY_TOKEN: 'secret',
  NUVRA_MODEL_CONFIG: '[]',
};
/** The names of the variables that are left for the tool. */
const place = async (env = proxy) =>
  Object.keys(await placeOpencodeProvider(new OpencodeBackend().buildEnv(options(env))));

describe("the provider in the person's configuration", () => {
  it('replaces only its own entry and keeps comments', async () => {
    writeFileSync(
      file,
      `{
  // "https://kept" stays
  "theme": "a // b",
  "provider": { "other": { "name": "/* x */" }, "nuvra": { "old": true } },
}
`,
    );
    expect(await place()).toEqual(['OPENCODE_CONFIG_CONTENT']);
    const text = readFileSync(file, 'utf8');
    expect(text).toContain(
      '// "https://kept" stays\n  "theme": "a // b",\n  "provider": { "other": { "name": "/* x */" }',
    );
    expect(text).not.toContain('"old"');
    expect(text).toContain('"apiKey": "secret"');
    expect(text).toContain('"glm-5.3-flash"');
    expect(statSync(file).mode & 0o777).toBe(0o600);
    const logged = vi.mocked(console.log).mock.calls.join('\n');
    expect(logged).toContain('"apiKey":"[redacted]"');
    expect(logged).not.toContain('secret');
  });

  it('is written whole by runs that start together', async () => {
    await Promise.all([place(), place(), place()]);
    expect(JSON.parse(readFileSync(file, 'utf8')).provider.nuvra).toMatchObject({
      npm: '@ai-sdk/openai-compatible',
      name: 'Nuvra',
      options: { baseURL: 'http://127.0.0.1/v1', apiKey: 'secret' },
    });
    expect(readdirSync(join(home, '.config', 'opencode'))).toEqual(['opencode.jsonc']);
  });

  it.each(['{ "theme": ', '[1]'])('goes along with the run instead where the file reads %j', async (text) => {
    writeFileSync(file, text);
    const mcpServers = { room: { url: 'http://x', headers: {} } };
    const env = await placeOpencodeProvider(new OpencodeBackend().buildEnv({ ...options(proxy), mcpServers }));
    expect(readFileSync(file, 'utf8')).toBe(text);
    expect(Object.keys(env)).toEqual(['OPENCODE_CONFIG_CONTENT']);
    expect(JSON.parse(env.OPENCODE_CONFIG_CONTENT ?? '')).toMatchObject({
      mcp: { room: { type: 'remote', url: 'http://x', enabled: true } },
      provider: { nuvra: { options: { apiKey: 'secret' } } },
    });
  });

  it('is left out without an address or a token', async () => {
    expect(await place({ ...proxy, NUVRA_MODEL_PROXY_TOKEN: ' ' })).toEqual(['OPENCODE_CONFIG_CONTENT']);
    expect(existsSync(file)).toBe(false);
  });
});

it('a configuration that the person has moved counts, and gets the provider all the same', async () => {
  const moved = join(home, 'moved');
  vi.stubEnv('XDG_CONFIG_HOME', moved);
  mkdirSync(join(moved, 'opencode'), { recursive: true });
  const gateway = { options: { apiKey: 'own', baseURL: 'http://a/v1' } };
  writeFileSync(join(moved, 'opencode', 'opencode.json'), JSON.stringify({ provider: { openai: gateway } }));
  const env = { ...proxy, OPENAI_API_KEY: 'team-key' };
  const placed = await placeOpencodeProvider(await withRunKeys(new OpencodeBackend().buildEnv(options(env)), env));
  expect(JSON.parse(placed.OPENCODE_CONFIG_CONTENT!).provider).toMatchObject({
    openai: { options: { apiKey: 'team-key', baseURL: 'https://api.openai.com/v1' } },
    nuvra: { options: { apiKey: 'secret' } },
  });
});

it('reads the models of the proxy', () => {
  const list = [{ id: ' a ', name: '' }, { id: 'a' }, { id: 'b c' }, { id: 'd', displayName: ' D ' }, 7, { name: 'x' }];
  expect(parseNuvraModels(JSON.stringify(list))).toEqual([
    { id: 'a', name: 'a' },
    { id: 'd', name: 'D' },
  ]);
  for (const none of [undefined, '', 'x', '{}', '[]']) expect(parseNuvraModels(none)).toHaveLength(2);
});

it('a run’s keys hold over those in the person’s configuration, and one apart from their sign-ins gets none of them', async () => {
  const withKey = { options: { apiKey: 'own' } };
  const providers = {
    anthropic: withKey,
    openai: withKey,
    nuvra: withKey,
    ollama: { options: { baseURL: 'http://a' } },
  };
  writeFileSync(file, `// Mine\n${JSON.stringify({ provider: providers })}`);
  const configOf = async (env: Record<string, string>) => {
    const built = await withRunKeys(new OpencodeBackend().buildEnv(options(env)), env);
    const { provider, disabled_providers } = JSON.parse(built.OPENCODE_CONFIG_CONTENT!);
    return [provider, disabled_providers];
  };
  const team = { anthropic: { options: { apiKey: 'team-key' } } };
  const apart = { OPENCODE_AUTH_CONTENT: '{}', OPENAI_API_KEY: '' };
  expect(await configOf({})).toEqual([undefined, undefined]);
  expect(await configOf({ ANTHROPIC_API_KEY: 'team-key' })).toEqual([team, undefined]);
  expect(await configOf({ ...apart, ANTHROPIC_API_KEY: 'team-key' })).toEqual([team, ['openai', 'nuvra']]);
  expect(await configOf({ ...apart, ...proxy })).toEqual([{}, ['anthropic', 'openai']]);

  const gateway = { options: { apiKey: 'own', baseURL: 'http://a/v1' } };
  const defaults = { model: 'openai/gpt-5', small_model: 'ollama/qwen', disabled_providers: ['opencode'] };
  writeFileSync(file, JSON.stringify({ ...defaults, provider: { anthropic: gateway, openai: withKey } }));
  const built = await withRunKeys({}, { ...apart, ANTHROPIC_API_KEY: 'team-key' });
  expect(JSON.parse(built.OPENCODE_CONFIG_CONTENT!)).toEqual({
    provider: { anthropic: { options: { apiKey: 'team-key', baseURL: 'https://api.anthropic.com/v1' } } },
    model: '',
    disabled_providers: ['opencode', 'openai'],
  });
});
