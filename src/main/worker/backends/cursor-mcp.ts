import { join } from 'node:path';
import type { BackendBuildOptions, McpServerSpec } from '../backend';
import { asRecord, compactJson, parseRecord } from '../events/json';
import { excludeFileOf } from '../git-exclude';
import { cursorGate, GATE_TIMEOUT_SECONDS } from './gate-client';
import { headerVariable } from './mcp-headers';
import { holdProjectFile } from './project-file';

/**
 * Cursor takes tool servers and checks only from files of the project: they are changed from just before the tool
 * starts until `restore`. Runs without either leave the project alone. Newer versions know `--plugin-dir`, a folder
 * outside the project with both files: the way to go once it is known to hold approvals up.
 */
export async function mountCursorProjectMcp(run: Pick<BackendBuildOptions, 'cwd' | 'mcpServers' | 'gate' | 'runDir'>) {
  const { cwd, mcpServers = {}, gate, runDir } = run;
  const env: Record<string, string> = {};
  const releases: (() => Promise<void>)[] = [];
  const restore = async () => {
    for (const release of releases.splice(0)) await release();
  };
  const exclude = gate || Object.keys(mcpServers).length > 0 ? await excludeFileOf(cwd) : null;
  const hold = async (name: string, change: (text: string | null) => string) => {
    releases.push(await holdProjectFile(join(cwd, '.cursor', name), change, exclude));
  };
  try {
    if (Object.keys(mcpServers).length > 0) {
      await hold('mcp.json', (text) => {
        const config = cursorMcpEnvConfig(text, mcpServers);
        Object.assign(env, config.env);
        return config.json;
      });
    }
    if (gate) {
      const asking = cursorGate(runDir, gate);
      Object.assign(env, asking.env);
      await hold('hooks.json', (text) => cursorHooksConfig(text, asking.command));
    }
  } catch (error) {
    await restore();
    throw new Error(`Cursor's settings in this project can't be changed: ${(error as Error).message}`);
  }
  return { env, restore };
}

/** The project's tool servers with the run's among them; header values stay out of the file, in variables. */
function cursorMcpEnvConfig(existing: string | null, servers: Record<string, McpServerSpec>) {
  const base = parseRecord(existing) ?? {};
  const present = asRecord(base.mcpServers) ?? {};
  const env: Record<string, string> = {};
  let counted = 0;
  const variableFor = (server: string, header: string): string => {
    // A run that overlaps with this one reads the same file: what it knows by a variable must keep that variable.
    const known = asRecord(asRecord(present[server])?.headers)?.[header];
    const ref = typeof known === 'string' && /^\$\{env:(PLOVE_MCP_\w+)\}$/.exec(known);
    if (ref) return ref[1]!;
    const variable = headerVariable(counted++, header);
    return existing?.includes(reference(variable)) ? variableFor(server, header) : variable;
  };
  const entries = Object.entries(servers).map(([server, { url, headers = {} }]) => {
    const references = Object.entries(headers).map(([header, value]) => {
      const variable = variableFor(server, header);
      env[variable] = value;
      return [header, reference(variable)];
    });
    return [server, references.length > 0 ? { url, headers: Object.fromEntries(references) } : { url }];
  });
  const mcpServers = { ...present, ...Object.fromEntries(entries) };
  return { json: `${compactJson({ ...base, mcpServers }, 2)}\n`, env };
}

const reference = (variable: string) => `\${env:${variable}}`;

/**
 * The project's hooks with ours among them, once however many runs need it. Cursor passes over the whole file without a
 * word if it doesn't know one of its events.
 */
function cursorHooksConfig(existing: string | null, command: string): string {
  const base = parseRecord(existing) ?? {};
  const hooks = asRecord(base.hooks) ?? {};
  const check = { command, timeout: GATE_TIMEOUT_SECONDS, failClosed: true };
  const withCheck = (event: string, entry: object) => {
    const entries = Array.isArray(hooks[event]) ? hooks[event] : [];
    return entries.some((other) => asRecord(other)?.command === command) ? entries : [...entries, entry];
  };
  const asking = {
    beforeShellExecution: withCheck('beforeShellExecution', check),
    preToolUse: withCheck('preToolUse', { ...check, matcher: 'Write|Edit|StrReplace|Delete|ApplyPatch|EditNotebook' }),
  };
  return `${compactJson({ version: 1, ...base, hooks: { ...hooks, ...asking } }, 2)}\n`;
}
