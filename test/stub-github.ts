import { serveAccounts } from './stub-github/accounts';
import { servePulls } from './stub-github/pulls';
import { startRouter } from './stub-github/router';
import { serveSignIn } from './stub-github/sign-in';

export { Reply } from './stub-github/router';

export type StubGithub = Awaited<ReturnType<typeof startStubGithub>>;

/**
 * Plays GitHub's site and API at one address on loopback, in this process. Each subject is a file of `stub-github/`
 * that adds its routes and gives its state to the test; `route` answers a single request differently.
 */
export async function startStubGithub() {
  const router = await startRouter();
  const accounts = serveAccounts(router);
  return {
    ...router,
    ...accounts,
    ...serveSignIn(router, accounts),
    ...servePulls(router, accounts),
  };
}
