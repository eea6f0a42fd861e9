/** GitHub doesn't tell this server what people do on its own site, so it is polled. */
import type { ServerContext } from '../core/app';
import { Failure } from '../core/failure';
import { grouped } from '../core/grouped';
import { type GithubRepository, repositoryOnGithub, workspaceRepository } from './repository';

/** GitHub may be away or no longer connected, or a pull request gone. The others may be reached. */
export async function passFailures(work: Promise<unknown>): Promise<void> {
  await work.catch((error) => {
    if (!(error instanceof Failure)) throw error;
  });
}

/** Calls `poll` once for all rows of the same repository. */
export async function pollRepositories<T extends { org_id: string; repo_url: string }>(
  ctx: ServerContext,
  rows: T[],
  poll: (ctx: ServerContext, repository: GithubRepository, rows: T[]) => Promise<void>,
): Promise<void> {
  const places = grouped(rows, ({ org_id, repo_url }) => `${org_id} ${repositoryOnGithub(repo_url)}`);
  for (const [, ofOne] of places) {
    const { org_id, repo_url } = ofOne[0]!;
    await passFailures((async () => poll(ctx, workspaceRepository(ctx, org_id, repo_url), ofOne))());
  }
}
