import { join } from 'node:path';
import { CLAUDE_SIGN_INS } from '../../../common/agent-tools';
import type { JsonRecord } from '../../../common/json-record';
import type { BackendBuildOptions } from '../backend';
import { claudeFolder } from '../config-dir';
import { asRecord, compactJson, parseRecord, readText } from '../events/json';
import { writePrivateFile } from '../private-file';
import { claudeGate, GATE_TIMEOUT_SECONDS } from './gate-client';

const GATED_TOOLS = 'Bash|PowerShell|Monitor|Edit|MultiEdit|Write|NotebookEdit|Read|Grep|Glob';
const OTHER_SERVERS = '^mcp__(?!plove_(room|hub)__).*';
/** They are neither edits nor commands, yet make branches. */
const WORKTREE_TOOLS = ['EnterWorktree', 'ExitWorktree'];

/** A swarm's agent works with these tools alone; it would spend a good part of each cycle on looking for them. */
const ALWAYS_LOADED = 'plove_swarm';

/** Two slashes begin an absolute path, in which a drive is written as a folder. */
const denyReadRule = (pattern: string) =>
  `Read(/${pattern.replaceAll('\\', '/').replace(/^([a-z]):/i, (_, drive) => `/${drive.toLowerCase()}`)})`;

const SIGN_INS = new Set(['ANTHROPIC_API_KEY', ...CLAUDE_SIGN_INS]);

/**
 * What takes the place of a key or login in the person's own settings, which would go before the run's key, and of the
 * address, headers and names of models that belong to it.
 */
function keySettings({ ANTHROPIC_API_KEY: key = '' }: Record<string, string> = {}, cwd: string): JsonRecord {
  if (!key.trim()) return {};
  const own = [
    join(claudeFolder(process.env), 'settings.json'),
    join(cwd, '.claude', 'settings.json'),
    join(cwd, '.claude', 'settings.local.json'),
  ].map((file) => parseRecord(readText(file)) ?? {});
  const set = own.flatMap(({ env }) => Object.entries(asRecord(env) ?? {}).flatMap(([name, to]) => (to ? [name] : [])));
  const hasHelper = own.some(({ apiKeyHelper }) => apiKeyHelper);
  if (!hasHelper && !set.some((name) => SIGN_INS.has(name))) return {};
  const replaced = set.filter((name) => SIGN_INS.has(name) || name.startsWith('ANTHROPIC_'));
  return {
    env: Object.fromEntries(replaced.map((name) => [name, name === 'ANTHROPIC_API_KEY' ? key : ''])),
    ...(hasHelper && { apiKeyHelper: '' }),
  };
}

/** Its own instructions offer it commands for small changes, of which there would be no diff. */
const VISIBLE_EDITS =
  'People see what Edit and Write change in a file as a diff and can take it back, but not what a command changes. ' +
  'So change files with those tools, also in small things, unless one command changes many files alike.';

/** What Claude Code is started with; secrets and settings stand in files of the run's own. */
export function claudeArgs(options: BackendBuildOptions): string[] {
  const { prompt, readsPrompt, modelId, sessionId, mode, cwd, mcpServers = {}, env, gate, runDir } = options;
  const args = ['-p', '--output-format', 'stream-json', '--verbose', '--include-partial-messages'];
  if (mode === 'plan') args.push('--permission-mode', 'plan');
  else args.push('--dangerously-skip-permissions', '--append-system-prompt', VISIBLE_EDITS);
  if (modelId && modelId !== 'auto') args.push('--model', modelId);
  if (sessionId) args.push('--resume', sessionId);
  if (Object.keys(mcpServers).length > 0) {
    // A call to our servers may wait for an approval.
    const timeout = GATE_TIMEOUT_SECONDS * 1000;
    // In a file, since every user of the computer can read command lines. Without a type the entry is passed over.
    const typed = Object.entries(mcpServers).map(([name, server]) => [
      name,
      { ...server, type: 'http', timeout, ...(name === ALWAYS_LOADED && { alwaysLoad: true }) },
    ]);
    const config = compactJson({ mcpServers: Object.fromEntries(typed) });
    args.push('--mcp-config', writePrivateFile(runDir, 'mcp.json', config));
  }
  // Plan mode then lets our servers' read-only tools through, and still no other.
  const ours = Object.keys(mcpServers).filter((name) => name.startsWith('plove_'));
  if (ours.length > 0) args.push(`--allowedTools=${ours.map((name) => `mcp__${name}`).join(',')}`);
  const settings: JsonRecord = keySettings(env, cwd);
  if (gate) {
    const hook = { type: 'command', ...claudeGate(runDir, gate), timeout: GATE_TIMEOUT_SECONDS };
    const matchers = gate.coversServers ? [GATED_TOOLS, OTHER_SERVERS] : [GATED_TOOLS];
    const PreToolUse = matchers.map((matcher) => ({ matcher, hooks: [hook] }));
    // A file that the prompt names as @path is read without any hook.
    const deny = [...(gate.unreadable ?? []).map(denyReadRule), ...(gate.coversServers ? WORKTREE_TOOLS : [])];
    Object.assign(settings, { disableAllHooks: false, hooks: { PreToolUse }, permissions: { deny } });
  }
  if (Object.keys(settings).length > 0) {
    args.push('--settings', writePrivateFile(runDir, 'settings.json', compactJson(settings)));
  }
  return readsPrompt ? args : [...args, '--', prompt];
}

/**
 * Without a terminal it offers the model its to-do tool only on request, and then not beside its task tools. What it
 * schedules for itself would come after the run's end, where nobody sees it work. What it remembers by itself would go
 * to the private memory of the computer's owner, or into a folder that is thrown away, and never to the team.
 */
export const CLAUDE_ENV = {
  CLAUDE_CODE_ENABLE_TODO_TOOLS: '1',
  CLAUDE_CODE_ENABLE_TASKS: '0',
  CLAUDE_CODE_DISABLE_CRON: '1',
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1',
};
