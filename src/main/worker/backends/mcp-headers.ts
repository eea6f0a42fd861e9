import type { McpServerSpec } from '../backend';

/** The variable that carries a header's value past command lines and project files; `n` counts a run's headers. */
export function headerVariable(n: number, header: string): string {
  return `PLOVE_MCP_${n}_${header.replace(/[^a-z0-9]/gi, '_').toUpperCase()}`.slice(0, 64);
}

/** Every header of the run's servers with its variable. */
export function mcpHeaders(servers: Record<string, McpServerSpec> = {}) {
  return Object.entries(servers)
    .flatMap(([server, { headers }]) =>
      Object.entries(headers ?? {}).map(([header, value]) => ({ server, header, value })),
    )
    .map((entry, n) => ({ ...entry, variable: headerVariable(n, entry.header) }));
}
