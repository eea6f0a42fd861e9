import { homedir } from 'node:os';
import { join } from 'node:path';

export interface ServerConfig {
  /** The address that the server listens on; anything but loopback must be asked for. */
  host: string;
  /** The port that is wanted. Without one the server keeps the port it had last, 4774 the first time. */
  port: number | null;
  /** The folder of the database, the key file and stored files. */
  dataDir: string;
  /** The address under which people's browsers reach the server; its own address when absent. */
  webUrl: string | null;
  /** Whether agents may run on this computer although the server listens beyond loopback. */
  hostAgents: boolean;
  version: string;
}

export const DEFAULT_PORT = 4774;

export function configFromEnv(env: NodeJS.ProcessEnv = process.env): ServerConfig {
  const port = Number(env.NUVRA_SERVER_PORT);
  return {
    host: env.NUVRA_SERVER_HOST?.trim() || '127.0.0.1',
    port: Number.isInteger(port) && port > 0 && port < 65536 ? port : null,
    dataDir: env.NUVRA_SERVER_DATA?.trim() || join(homedir(), '.local', 'share', 'nuvra-server'),
    webUrl: env.PLOVE_WEB_URL?.trim().replace(/\/+$/, '') || null,
    hostAgents: env.NUVRA_HOST_AGENTS === '1',
    version: env.NUVRA_VERSION ?? 'dev',
  };
}

export function isLoopback(host: string): boolean {
  return host === 'localhost' || host === '::1' || /^127\./.test(host);
}
