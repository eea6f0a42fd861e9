import { randomBytes } from 'node:crypto';
import { type GithubRequest, pageOf, Reply, type Router } from './router';

export interface Repository {
  /** Owner and name, such as "team/project". */
  fullName: string;
  private?: boolean;
  defaultBranch?: string;
  /** Its SPDX id. */
  license?: string;
  /** Who reaches it; without this, everybody. */
  logins?: string[];
  /** Who may push, besides its owner. */
  writers?: string[];
}

export type Accounts = ReturnType<typeof serveAccounts>;

/** Who a token belongs to, and the repositories that everybody with one reaches. */
export function serveAccounts({ route }: Router) {
  /** The login of each token that works. */
  const tokens = new Map<string, string>();
  const repositories: Repository[] = [];

  /** The login behind a request; refuses an unknown token as GitHub does. */
  function loginOf({ token }: GithubRequest): string {
    const login = tokens.get(token);
    if (!login) throw new Reply(401, { message: 'Bad credentials' });
    return login;
  }

  /** A token that works for this login. */
  function issueToken(login: string, token = `ghp_${randomBytes(18).toString('hex')}`): string {
    tokens.set(token, login);
    return token;
  }

  // No pictures: a page that showed one would ask a host outside.
  route('GET /user', (request) => ({ id: 1, login: loginOf(request), name: null, email: null, avatar_url: '' }));
  route('GET /user/repos', (request) => {
    loginOf(request);
    return pageOf(repositories, request).map((repository) => ({
      full_name: repository.fullName,
      html_url: `https://github.com/${repository.fullName}`,
      private: repository.private ?? false,
      default_branch: repository.defaultBranch ?? 'main',
    }));
  });

  return { tokens, repositories, loginOf, issueToken };
}
