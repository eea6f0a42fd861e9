import type { UserFiles } from './user-files';

const FILE = 'server.json';

/** In place of an address: the server that the application brings itself. */
export const OWN_SERVER = 'own';

interface NamedServer {
  serverUrl: string;
  webUrl: string | null;
}

function lastServer(files: UserFiles): NamedServer | null {
  const { serverUrl, webUrl } = (files.readJson(FILE) ?? {}) as Partial<NamedServer>;
  if (typeof serverUrl !== 'string' || !/^https?:/.test(serverUrl) || !URL.canParse(serverUrl)) return null;
  return { serverUrl, webUrl: typeof webUrl === 'string' ? webUrl : null };
}

/** A start that names no server gets the one used last, in `env`. */
export function resumeLastServer(env: NodeJS.ProcessEnv, files: UserFiles): void {
  const named = env.PLOVE_SERVER_URL?.trim();
  if (named === OWN_SERVER) {
    delete env.PLOVE_SERVER_URL;
    delete env.PLOVE_WEB_URL;
    return;
  }
  const last = named ? null : lastServer(files);
  if (!last) return;
  env.PLOVE_SERVER_URL = last.serverUrl;
  if (last.webUrl && !env.PLOVE_WEB_URL?.trim()) env.PLOVE_WEB_URL = last.webUrl;
}

/** Called with what `resumeLastServer` left, by the start that runs. */
export function rememberServer(env: NodeJS.ProcessEnv, files: UserFiles): void {
  const serverUrl = env.PLOVE_SERVER_URL?.trim();
  try {
    if (serverUrl) {
      const server: NamedServer = { serverUrl, webUrl: env.PLOVE_WEB_URL?.trim() || null };
      files.writeJson(FILE, server);
    } else files.remove(FILE);
  } catch (error) {
    console.error('[server] the address could not be saved for the next start', error);
  }
}
