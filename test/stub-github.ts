import { serveAccounts } from './stub-github/accounts';
import { serveActivity } from './stub-github/activity';
import { serveContents } from './stub-github/contents';
import type { GithubDescription } from './stub-github/description';
import { servePulls } from './stub-github/pulls';
import { serveRepositories } from './stub-github/repositories';
import { serveReviews } from './stub-github/reviews';
import { startRouter } from './stub-github/router';
import { serveSignIn } from './stub-github/sign-in';

export { Reply } from './stub-github/router';

export type StubGithub = Awaited<ReturnType<typeof startStubGithub>>;

/**
 * Plays GitHub's site and API at one address on loopback, in this process. Each subject is a file of `stub-github/`
 * that adds its routes and gives its state to the test; `route` answers a single request differently.
 *
 * With GitHub's `description` the answers are built on its examples, and `violations` lists every request and every
 * success that it doesn't allow.
 */
export async function startStubGithub({ description }: { description?: GithubDescription | null } = {}) {
  const violations: string[] = [];
  const router = await startRouter(description?.holdTo(violations));
  const accounts = serveAccounts(router);
  const { removeRepositories, ...repositories } = serveRepositories(router, accounts);
  const pulls = servePulls(router, accounts, repositories);
  return {
    ...router,
    ...accounts,
    ...serveSignIn(router, accounts),
    ...repositories,
    ...serveContents(router, repositories),
    ...pulls,
    ...serveReviews(router, accounts, pulls),
    ...serveActivity(router, repositories, pulls),
    violations,
    stop() {
      router.stop();
      removeRepositories();
    },
  };
}
