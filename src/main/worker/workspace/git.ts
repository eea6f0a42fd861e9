import { stat } from 'node:fs/promises';
import { storedGithubCredentialEnv } from '../git-credentials';
import { type CliFailure, execCli, ownEnv } from '../process';

const MAX_OUTPUT = 8 * 1024 * 1024;

/** Machine-readable whatever the person's own settings say: plain names, no colours, no outside diff program. */
const PLAIN = ['-c', 'core.quotePath=false', '-c', 'color.ui=false'];

export interface GitOptions {
  /** Milliseconds. */
  timeout?: number;
  /** Variables for this command only. */
  env?: Record<string, string>;
  /** Most characters of the answer. */
  maxBuffer?: number;
}

/**
 * A path as git's argument: "[id].ts" and ":/" are names of files here, not patterns. GIT_LITERAL_PATHSPECS would say
 * that too, but also to the repository's hooks, whose own patterns then match nothing.
 */
export const literal = (path: string) => `:(literal)${path}`;

function run(folder: string, args: string[], { timeout, env, maxBuffer = MAX_OUTPUT }: GitOptions) {
  return execCli('git', [...PLAIN, ...args], {
    cwd: folder,
    timeout,
    maxBuffer,
    env: {
      ...ownEnv(),
      ...storedGithubCredentialEnv(),
      // English answers, without touching how hooks read and write text.
      LANGUAGE: 'en',
      // Commit messages are kept as they are: nobody sits at an editor.
      GIT_EDITOR: 'true',
      ...env,
    },
  });
}

/** Asks git something. A failure answers what git had written until then: readers take the empty text as no answer. */
export async function git(folder: string, args: string[]): Promise<string> {
  try {
    // A look must never hold the index lock that an agent's own git command is about to take.
    return (await run(folder, args, { timeout: 30_000, env: { GIT_OPTIONAL_LOCKS: '0' } })).stdout;
  } catch (error) {
    return (error as Partial<CliFailure>).stdout ?? '';
  }
}

/** Has git do something; throws git's own words, without credentials. */
export async function gitChecked(folder: string, args: string[], options: GitOptions = {}): Promise<string> {
  try {
    return (await run(folder, args, { timeout: 60_000, ...options })).stdout;
  } catch (error) {
    const { code, stdout = '', stderr = '', message } = error as Partial<CliFailure>;
    if (code === 'ENOENT') {
      // The system says the same of a missing folder as of a missing program.
      await assertFolder(folder);
      throw new Error("Git isn't installed on this machine");
    }
    // Of a line that git wrote over and over, the last state counts.
    const words = stderr.replace(/^.*\r(?!\n)/gm, '').trim();
    // A stash that comes back with conflicts names them on standard output only.
    const conflicts = stdout.match(/^CONFLICT .*/gm)?.join('\n');
    throw new Error(maskCredentials(words) || conflicts || message || 'Git failed');
  }
}

/** Takes secrets out of git's words: passwords inside addresses, and the token wherever it stands. */
export function maskCredentials(text: string, token?: string): string {
  const masked = text
    .replace(/(x-access-token|:\/\/[^\s:@/]+):[^\s@]+@/g, '$1:***@')
    .replace(/(https?:\/\/)[^\s:@/]+@/g, '$1***@');
  const secret = token?.trim();
  return secret ? masked.replaceAll(secret, '***').replaceAll(encodeURIComponent(secret), '***') : masked;
}

export async function assertFolder(folder: string): Promise<void> {
  const found = folder ? await stat(folder).catch(() => null) : null;
  if (!found?.isDirectory()) throw new Error('Repository folder not found');
}
