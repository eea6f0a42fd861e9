import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export type { Call, ModelRequest, Script, Step, StubModel } from './stub-model.mjs';
export { startStubModel } from './stub-model.mjs';

/** The real agent tools, for tests that need them. Together they take a gigabyte, so the project does not have them. */
const OPENCODE_VERSION = '1.19.5';
const TOOLS = ['@anthropic-ai/claude-code@2.1.358', '@openai/codex@0.177.3', `opencode-ai@${OPENCODE_VERSION}`];
const INSTALL_TIMEOUT_MS = 9 * 60_000;
/** How npm says that no registry answers. */
export const NO_REGISTRY = /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ENETUNREACH/;

/**
 * The folder that holds `claude`, `codex` and `opencode`. The first call on a computer installs them, which takes
 * minutes; null when no registry answers: report the test as skipped then.
 */
export async function agentToolsBin(tools = TOOLS, name = 'nuvra-agent-tools'): Promise<string | null> {
  // Tests give themselves another HOME.
  const { homedir: home } = userInfo();
  const folder = join(home, '.cache', name);
  const bin = join(folder, 'node_modules', '.bin');
  const installed = join(folder, 'installed');
  const isReady = () => existsSync(installed) && readFileSync(installed, 'utf8') === tools.join('\n');
  if (isReady()) return bin;
  await mkdir(folder, { recursive: true });
  const unlock = await lock(join(folder, 'lock'));
  try {
    if (!isReady() && !(await install(tools, folder, home))) return null;
    writeFileSync(installed, tools.join('\n'));
    return bin;
  } finally {
    await unlock();
  }
}

/** Test files run side by side: one installs, the others wait. */
async function lock(path: string): Promise<() => Promise<void>> {
  for (;;) {
    const isMine = await mkdir(path).then(
      () => true,
      () => false,
    );
    if (isMine) return () => rm(path, { recursive: true, force: true });
    const since = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => Date.now(),
    );
    // Whoever had it must have been ended.
    if (Date.now() - since > INSTALL_TIMEOUT_MS) await rm(path, { recursive: true, force: true });
    await delay(500);
  }
}

function install(tools: string[], folder: string, home: string): Promise<boolean> {
  const args = ['install', '--prefix', folder, '--save-exact', '--no-fund', '--no-audit', ...tools];
  const env = { ...process.env, HOME: home };
  return new Promise((resolve, reject) => {
    execFile('npm', args, { env, timeout: INSTALL_TIMEOUT_MS }, (error, _, stderr) => {
      if (!error) resolve(true);
      else if (NO_REGISTRY.test(stderr)) resolve(false);
      else reject(new Error(`The agent tools could not be installed: ${stderr || error.message}`));
    });
  });
}

/** Puts the tools among the programs of a home folder. */
export function linkAgentTools(bin: string, home: string): void {
  for (const tool of ['claude', 'codex']) symlinkSync(join(bin, tool), join(home, 'bin', tool));
  // Every worker asks for its version, and for that alone the real one keeps a processor busy for a second or two.
  const script = `[ "$*" = --version ] && exec echo ${OPENCODE_VERSION}\nexec '${join(bin, 'opencode')}' "$@"`;
  writeFileSync(join(home, 'bin', 'opencode'), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

/** Has the tools of a home folder talk to the stub model; answers the variables that their runs need besides. */
export function useStubModel(home: string, url: string): Record<string, string> {
  mkdirSync(join(home, '.codex'), { recursive: true });
  writeFileSync(
    join(home, '.codex', 'config.toml'),
    `model = "stub-model"
model_provider = "stub"

[model_providers.stub]
name = "Stub"
base_url = "${url}/v1"
wire_api = "responses"
env_key = "STUB_KEY"
`,
  );
  // At every start OpenCode installs a package for plugins, unless it seems to be there. Ours doesn't use it, and an
  // install that is cut short leaves a lock for which the next start waits a minute.
  mkdirSync(join(home, '.config', 'opencode', 'node_modules'), { recursive: true });
  writeFileSync(
    join(home, '.config', 'opencode', 'package-lock.json'),
    JSON.stringify({ packages: { '': { dependencies: { '@opencode-ai/plugin': '*' } } } }),
  );
  const provider = {
    npm: '@ai-sdk/openai-compatible',
    name: 'Stub',
    options: { baseURL: `${url}/v1`, apiKey: 'any' },
    models: { 'stub-model': { name: 'Stub' } },
  };
  writeFileSync(
    join(home, '.config', 'opencode', 'opencode.json'),
    JSON.stringify({
      model: 'stub/stub-model',
      small_model: 'stub/stub-model',
      autoupdate: false,
      provider: { stub: provider },
    }),
  );
  return {
    ANTHROPIC_BASE_URL: url,
    ANTHROPIC_API_KEY: 'any',
    STUB_KEY: 'any',
    // Claude Code refuses to work unattended for root unless it is told that nothing is at stake.
    IS_SANDBOX: '1',
    // Whatever else OpenCode would fetch: it retries for over a minute.
    npm_config_offline: 'true',
    OPENCODE_DISABLE_MODELS_FETCH: '1',
  };
}
