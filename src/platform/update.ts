import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { access, constants, mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { httpRequest } from './http-request';
import { runCommand } from './run-command';
import { SWAP_FOLDERS } from './swap-folders';

const FEED_MS = 30_000;
const UNPACK_MS = 10 * 60_000;
const MAX_REDIRECTS = 10;

interface Release {
  version: string;
  path: string;
  /** Of the package, in Base64. */
  sha512: string;
}

function feedName(): string {
  if (process.platform === 'win32') return 'latest.yml';
  if (process.platform === 'darwin') return 'latest-mac.yml';
  return process.arch === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml';
}

/** The check sum comes with the feed, so it is worth as much as the way on which the feed came. */
function isTrustworthy({ protocol, hostname }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && ['127.0.0.1', '[::1]', 'localhost'].includes(hostname));
}

async function get(url: URL, signal?: AbortSignal, redirects = MAX_REDIRECTS): Promise<IncomingMessage> {
  if (!isTrustworthy(url)) throw new Error('Updates are only taken over an encrypted connection.');
  const response = await httpRequest(url, { headers: { 'Cache-Control': 'no-cache' } }, signal).catch(() => null);
  if (!response) throw new Error(`${url.host} can't be reached.`);
  const { statusCode, headers } = response;
  if (statusCode === 200) return response;
  response.destroy();
  if (!headers.location || redirects === 0) throw new Error(`${url.host} answered with error ${statusCode}.`);
  return get(new URL(headers.location, url), signal, redirects - 1);
}

async function readFeed(feedUrl: string): Promise<Release | null> {
  const response = await get(new URL(`${feedUrl}/${feedName()}`), AbortSignal.timeout(FEED_MS));
  const { parse } = await import('yaml');
  const { version, path, sha512 } = (parse(await text(response)) ?? {}) as Partial<Record<string, unknown>>;
  if (version === undefined) return null;
  if (typeof path !== 'string' || typeof sha512 !== 'string') throw new Error('The update feed is incomplete.');
  return { version: String(version), path, sha512 };
}

/** Writes the package to a file and answers its SHA-512. */
async function fetchPackage(url: URL, file: string): Promise<string> {
  const response = await get(url);
  const hash = createHash('sha512');
  response.on('data', (chunk) => hash.update(chunk));
  await pipeline(response, createWriteStream(file));
  return hash.digest('base64');
}

export type UpdateFacility = ReturnType<typeof createUpdateFacility>;

/**
 * Reads a feed of packages (tar, gzipped) and swaps the application's whole folder for the one in the package. It decides
 * nothing: when to look, to download and to install is the host's business. What fails does so with a sentence.
 */
export function createUpdateFacility(options: {
  /** The folder that holds the feed and the installers, without a slash at its end. */
  feedUrl: string;
  /** The folder of the running application, the one that is replaced. */
  appFolder: string;
  /** The command line that starts the application again. */
  relaunch: string[];
}) {
  const { feedUrl, appFolder, relaunch } = options;
  // Beside the running folder, so that the swap is a matter of two names.
  const staging = `${appFolder}.update`;
  const restartMark = join(staging, 'restart');
  let found: Release | null = null;
  let downloading: Promise<void> | null = null;
  let ready: { version: string; folder: string } | null = null;
  let isArranged = false;

  async function download({ version, path, sha512 }: Release): Promise<void> {
    if (ready?.version === version) return;
    await access(dirname(appFolder), constants.W_OK).catch(() => {
      throw new Error("Nuvra may not write beside its own folder, so it can't replace itself.");
    });
    ready = null;
    await rm(staging, { recursive: true, force: true });
    const unpacked = join(staging, 'app');
    await mkdir(unpacked, { recursive: true });
    const file = join(staging, 'package.tar.gz');
    if ((await fetchPackage(new URL(path, `${feedUrl}/`), file)) !== sha512) {
      await rm(staging, { recursive: true, force: true });
      throw new Error(`The package of Nuvra ${version} is not the one that its feed describes.`);
    }
    await runCommand('tar', ['-xzf', file, '-C', unpacked], UNPACK_MS);
    await rm(file);
    // Packages hold either the application's files or the one folder with them.
    const [first, ...more] = await readdir(unpacked);
    if (first === undefined) throw new Error(`The package of Nuvra ${version} is empty.`);
    ready = { version, folder: more.length === 0 ? join(unpacked, first) : unpacked };
  }

  return {
    /** The version that the feed names, null when it names none. */
    async check(): Promise<{ version: string } | null> {
      found = await readFeed(feedUrl);
      return found && { version: found.version };
    },

    /**
     * Downloads the version that the last check found and verifies it by the feed's SHA-512 before anything of it is
     * unpacked or run. A version that is already here isn't fetched again.
     */
    download(): Promise<void> {
      if (!found) return Promise.reject(new Error('No update is known.'));
      downloading ??= download(found).finally(() => {
        downloading = null;
      });
      return downloading;
    },

    /**
     * Arranges that the downloaded version takes the place of this one as soon as this process has ended, and starts
     * then when `restart` is set. A second call only changes `restart`.
     */
    async installOnExit({ restart }: { restart: boolean }): Promise<void> {
      if (!ready) throw new Error('No update has been downloaded.');
      if (restart) await writeFile(restartMark, '');
      else await rm(restartMark, { force: true });
      if (isArranged) return;
      const task = {
        running: process.pid,
        app: appFolder,
        next: ready.folder,
        staging,
        restartMark,
        relaunch,
      };
      const swapper = spawn(process.execPath, ['-e', SWAP_FOLDERS, JSON.stringify(task)], {
        cwd: dirname(appFolder),
        detached: true,
        stdio: 'ignore',
      });
      await new Promise<void>((done, fail) => {
        swapper.once('spawn', done);
        swapper.once('error', () => fail(new Error('The update could not be started.')));
      });
      swapper.unref();
      isArranged = true;
    },
  };
}
