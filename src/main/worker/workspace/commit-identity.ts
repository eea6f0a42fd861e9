import { execCli } from '../process';
import { gitChecked, gitIfAny } from './git';

/** A passphrase may be asked for on the screen of the machine. */
const SIGNATURE_MS = 20_000;

export interface CommitIdentity {
  name: string;
  email: string;
  /** Where git's settings want signed commits and it can't make any. */
  isUnsigned?: boolean;
}

/** For work that must be committed although nobody can be named. */
export const FALLBACK_IDENTITY: CommitIdentity = { name: 'Nuvra', email: 'agent@nuvra.invalid' };

/** The GitHub user that a token belongs to, or null. */
export async function githubIdentityFromToken(token: string | undefined): Promise<CommitIdentity | null> {
  if (!token?.trim()) return null;
  const api = process.env.NUVRA_GITHUB_API?.trim().replace(/\/+$/, '') || 'https://api.github.com';
  try {
    const answer = await fetch(`${api}/user`, {
      headers: {
        Authorization: `Bearer ${token.trim()}`,
        Accept: 'application/vnd.github+json',
        'User-Agent': 'nuvra-cli',
      },
      signal: AbortSignal.timeout(10_000),
    });
    return answer.ok ? identityOfUser(await answer.json()) : null;
  } catch {
    return null;
  }
}

/** The signed-in user of the GitHub command-line tool, or null. */
async function githubCliIdentity(): Promise<CommitIdentity | null> {
  try {
    return identityOfUser(JSON.parse((await execCli('gh', ['api', 'user'], { timeout: 15_000 })).stdout));
  } catch {
    return null;
  }
}

function identityOfUser(user: unknown): CommitIdentity | null {
  const { login, name, email, id } = (user ?? {}) as Record<string, unknown>;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
  const account = text(login);
  if (!account) return null;
  return {
    name: text(name) || account,
    email: text(email).includes('@') ? text(email) : `${id ? `${id}+` : ''}${account}@users.noreply.github.com`,
  };
}

/** Who commits in this folder: git's own settings, filled up from the GitHub command-line tool. */
export async function resolveCommitIdentity(folder: string): Promise<CommitIdentity> {
  const [name, email] = await Promise.all(
    ['user.name', 'user.email'].map(async (key) => (await gitIfAny(folder, ['config', '--get', key])).trim()),
  );
  if (name && email) return { name, email };
  const known = await githubCliIdentity();
  if (!known) throw new Error('Set git user.name and user.email, or sign in with GitHub CLI (gh auth login)');
  return { name: name || known.name, email: email || known.email };
}

/** Options for git that make this person the author. */
export function identityOptions(identity: CommitIdentity | null): string[] {
  if (!identity) return [];
  const signing = identity.isUnsigned ? ['-c', 'commit.gpgsign=false'] : [];
  return ['-c', `user.name=${identity.name}`, '-c', `user.email=${identity.email}`, ...signing];
}

/** For commits that nobody looks on at: a signature may need a key that isn't there, or a passphrase. */
export async function signedIfPossible(folder: string, identity: CommitIdentity): Promise<CommitIdentity> {
  const setting = await gitIfAny(folder, ['config', '--type=bool', '--get', 'commit.gpgsign']);
  if (setting.trim() !== 'true') return identity;
  const tree = (await gitChecked(folder, ['hash-object', '-w', '-t', 'tree', '--stdin'])).trim();
  const attempt = [...identityOptions(identity), 'commit-tree', '-S', '-m', 'Try the signature', tree];
  return gitChecked(folder, attempt, { timeout: SIGNATURE_MS }).then(
    () => identity,
    () => ({ ...identity, isUnsigned: true }),
  );
}
