/** The command-line worker comes from this server, never from a registry: an archive and the script that installs it. */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { AGENT_TOOL_IDS, AGENT_TOOLS } from '../../common/agent-tools';
import { posixShellQuote } from '../../main/worker/process';
import type { App, ServerContext } from '../core/app';
import { conflict } from '../core/failure';

/** A value as one word of a shell's command line. */
export const quote = (value: string) => (/^[\w@%+=:,./-]+$/.test(value) ? value : posixShellQuote(value));

export interface WorkerDownload {
  installerUrl: string;
  archiveUrl: string;
  archiveSha256: string;
  serverUrl: string;
}

function readBuilt({ config }: ServerContext, name: string): Promise<Buffer> {
  return readFile(join(config.cliDir, name)).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
    throw conflict('The command-line worker is missing on this server. Whoever runs it needs to build Nuvra again.');
  });
}

/** Read at every use, so that the checksum is that of the archive which a new build has left. */
export async function workerDownload(ctx: ServerContext): Promise<WorkerDownload> {
  const archive = await readBuilt(ctx, 'worker.tar.gz');
  return {
    installerUrl: `${ctx.webUrl()}/install.sh`,
    archiveUrl: `${ctx.webUrl()}/worker.tar.gz`,
    archiveSha256: createHash('sha256').update(archive).digest('hex'),
    serverUrl: ctx.serverUrl(),
  };
}

async function installScript(ctx: ServerContext): Promise<string> {
  const download = await workerDownload(ctx);
  const values: Record<string, string> = {
    INSTALLER_URL: download.installerUrl,
    ARCHIVE_URL: download.archiveUrl,
    ARCHIVE_SHA256: download.archiveSha256,
    SERVER_URL: download.serverUrl,
    AGENTS: AGENT_TOOL_IDS.join(','),
    VENDOR_SCRIPTS: Object.values(AGENT_TOOLS)
      .map(({ id, installer }) => [id, ...installer].join(' '))
      .join('\n'),
  };
  return String(await readBuilt(ctx, 'install.sh')).replace(/@([A-Z_\d]+)@/g, (_, name) => quote(values[name]!));
}

/** Neither file holds a secret. Neither may be cached, since one has the checksum of the other. */
export function serveWorkerDownload(site: App, ctx: ServerContext): void {
  site.get('/install.sh', async (_request, reply) => {
    const script = await installScript(ctx);
    return reply.type('text/plain; charset=utf-8').header('Cache-Control', 'no-store').send(script);
  });
  site.get('/worker.tar.gz', async (_request, reply) => {
    const archive = await readBuilt(ctx, 'worker.tar.gz');
    return reply.type('application/gzip').header('Cache-Control', 'no-store').send(archive);
  });
}
