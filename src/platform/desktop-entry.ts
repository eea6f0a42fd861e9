import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';

/** A folder of the Linux desktop: the one that its variable names, else the usual one under home. */
export function xdgFolder(variable: 'XDG_DATA_HOME' | 'XDG_CONFIG_HOME', usual: string): string {
  const named = process.env[variable];
  return named && isAbsolute(named) ? named : join(homedir(), usual);
}

/** What must be quoted in an Exec line, or means something there. Letters of any language need no quotes. */
export const RESERVED = /[\s"'\\><~|&;$*?#()`%]|^$/;

/** An argument of an Exec line. Quotes stand only where they must: some openers take the program's name as it is. */
function execArgument(argument: string): string {
  if (!RESERVED.test(argument)) return argument;
  return `"${argument
    .replace(/[\\"`$]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('\n', '\\n')
    .replaceAll('%', '%%')}"`;
}

/** The text of a desktop file, which shows an application to a Linux desktop. */
export function desktopEntry(options: {
  name: string;
  appId: string;
  command: string[];
  icon?: string;
  extra?: Record<string, string>;
}): string {
  const { name, appId, command, icon, extra } = options;
  const exec = command.map((part) => (part === '%u' ? part : execArgument(part))).join(' ');
  const lines = {
    Type: 'Application',
    Name: name,
    Exec: exec,
    StartupWMClass: appId,
    ...(icon && { Icon: icon }),
    ...extra,
  };
  return `[Desktop Entry]\n${Object.entries(lines)
    .map((line) => line.join('='))
    .join('\n')}\n`;
}

/**
 * A command line without anything to quote. Where no desktop is recognised, links are opened by a script that can't read
 * quotes; a small script of ours in `folder` knows the whole command then.
 */
export function plainCommand(command: string[], folder: string): string[] {
  if (!command.some((part) => RESERVED.test(part))) return command;
  const script = join(folder, 'start.sh');
  const quoted = command.map((part) => `'${part.replaceAll("'", `'\\''`)}'`).join(' ');
  writeIfChanged(script, `#!/bin/sh\nexec ${quoted} "$@"\n`);
  chmodSync(script, 0o755);
  return [script];
}

/** Writes a file unless it says the same already. */
export function writeIfChanged(file: string, text: string): void {
  try {
    if (readFileSync(file, 'utf8') === text) return;
  } catch {
    // It isn't there yet.
  }
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}
