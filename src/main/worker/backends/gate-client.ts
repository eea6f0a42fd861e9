import { pathToFileURL } from 'node:url';
import type { LocalGate } from '../backend';
import { getConfigDir } from '../config-dir';
import { nodeProgram } from '../node-program';
import { writePrivateFile } from '../private-file';
import { posixShellQuote } from '../process';
import { installProgram } from './programs';

/**
 * A run with a gate asks it before each edit, each command and each read outside its own folders, and the call waits for
 * the answer. Each tool has a check of its own for this (a hook, a plugin); behind all of them is `programs/ask.mjs`.
 */

/** Names the gate's file to a check that every run of a folder shares. */
const GATE_FILE_VARIABLE = 'PLOVE_GATE_FILE';

/** Longer than anybody takes to decide: after it the tools go on without an answer. */
export const GATE_TIMEOUT_SECONDS = 7 * 24 * 3600;

/** The hook that Claude Code runs before each gated call of this run. */
export function claudeGate(runDir: string, gate: LocalGate, platform = process.platform) {
  const command = hookCommand(platform, installProgram(runDir, 'gate-client.mjs'), writeGateFile(runDir, gate));
  // It would take Git Bash where that is installed, and lets every call through when a shell doesn't understand the line.
  return platform === 'win32' ? { command, shell: 'powershell' } : { command };
}

/**
 * Codex trusts a check by its very words, so the command is the same for all runs, and finds its run by a variable. On
 * Windows it runs hooks in PowerShell.
 */
export function codexGate(runDir: string, gate: LocalGate, platform = process.platform) {
  const ask = hookCommand(platform, installProgram(getConfigDir(), 'gate-client.mjs'));
  const command =
    platform === 'win32'
      ? `if (-not $env:${GATE_FILE_VARIABLE}) { exit 2 }; ${ask}`
      : `[ -n "$${GATE_FILE_VARIABLE}" ] && ${ask}`;
  return { command, env: { [GATE_FILE_VARIABLE]: writeGateFile(runDir, gate) } };
}

/** The address of the plugin that makes OpenCode ask. */
export function opencodeGatePlugin(runDir: string, gate: LocalGate): string {
  writeGateFile(runDir, gate);
  return pathToFileURL(installProgram(runDir, 'gate-plugin.mjs')).href;
}

/**
 * Cursor reads its hooks from the project, where all its runs share them, and the person's own editor too: the command
 * is the same for all and finds its run by a variable.
 */
export function cursorGate(runDir: string, gate: LocalGate, platform = process.platform) {
  const ask = hookCommand(platform, installProgram(getConfigDir(), 'gate-client.mjs'));
  // Whoever commits the project meanwhile brings the hook to computers that have no such program.
  const pass = `echo '{"permission":"allow"}'; exit`;
  const command =
    platform === 'win32'
      ? inAnyWindowsShell(`if (-not $env:${GATE_FILE_VARIABLE}) { ${pass} }; ${ask}`)
      : `[ -n "$${GATE_FILE_VARIABLE}" ] || { ${pass}; }; ${ask}`;
  return { command, env: { [GATE_FILE_VARIABLE]: writeGateFile(runDir, gate) } };
}

function writeGateFile(runDir: string, gate: LocalGate): string {
  return writePrivateFile(runDir, 'gate.json', JSON.stringify(gate));
}

/** Any failure to start counts as a refusal: the tools take other exit codes than 2 for a yes. */
function hookCommand(platform: NodeJS.Platform, ...args: string[]): string {
  const words = [nodeProgram(), ...args];
  if (platform === 'win32') return `& ${words.map(powershellQuote).join(' ')}; if (-not $?) { exit 2 }`;
  return `${words.map(posixShellQuote).join(' ')} || exit 2`;
}

/** The value as one word of a PowerShell line, where typographic quotes end a text too. */
const powershellQuote = (value: string) => `'${value.replace(/['‘’‚‛]/g, '$&$&')}'`;

/** A PowerShell line without anything that another shell would read in its own way. */
const inAnyWindowsShell = (line: string) =>
  `powershell -NoProfile -NonInteractive -EncodedCommand ${Buffer.from(line, 'utf16le').toString('base64')}`;
