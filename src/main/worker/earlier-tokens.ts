import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getConfigDir } from './config-dir';
import { TOKEN_FILE } from './git-credentials';
import { execCli, ownEnv } from './process';

// Earlier versions kept the last GitHub token in a file, and named that in the settings of their checkouts. There git put
// the person's passwords too, and the token into the person's own store.

/** Removes the token from the person's own store, if it is what that holds under this name. */
async function forgetCopy(token: string): Promise<void> {
  const env = { ...ownEnv(), GIT_ASKPASS: '', GIT_TERMINAL_PROMPT: '0', GCM_INTERACTIVE: 'never' };
  const git = (command: string, input: string) =>
    execCli('git', ['credential', command], { input, env, timeout: 10_000 });
  const { stdout } = await git('fill', 'protocol=https\nhost=github.com\nusername=x-access-token\n\n');
  if (stdout.split('\n').includes(`password=${decodeURIComponent(token)}`)) await git('reject', stdout);
}

/** Removes the file and the copy, and takes the file out of the settings of all checkouts in the folder. */
export async function forgetEarlierTokens(workFolder?: string): Promise<void> {
  const own = getConfigDir();
  const names = await readdir(own).catch(() => []);
  for (const name of names.filter((each) => /^git-(credentials$|token-)/.test(each))) {
    const path = join(own, name);
    const [, token] = /x-access-token:([^@\s]+)@/.exec(await readFile(path, 'utf8')) ?? [];
    await rm(path, { force: true });
    if (token) await forgetCopy(token).catch(() => {});
  }
  for (const name of workFolder ? await readdir(workFolder).catch(() => []) : []) {
    const settings = join(workFolder!, name, '.git/config');
    const text = await readFile(settings, 'utf8').catch(() => '');
    if (!/plove\W+git-credentials/.test(text)) continue;
    await execCli('git', ['config', '--file', settings, '--unset-all', 'credential.helper', TOKEN_FILE]).catch(
      () => {},
    );
  }
}
