import { parseGithubHttpsRepo } from '../../common/github-repo';
import { isRefName } from '../../main/worker/workspace/git-input';
import type { ServerContext } from '../core/app';
import { badInput, Failure } from '../core/failure';
import { type GithubRepository, repositoryOnGithub, workspaceRepository } from './repository';

/** Where unattended work begins. */
export interface WorkBase {
  repo_url: string;
  starting_ref: string;
}

const MAX_REF = 250;

/** Asks GitHub whether the workspace reaches the repository and the branch. An empty ref is the repository's own. */
export async function checkBase(ctx: ServerContext, orgId: string, url: string, ref: string): Promise<WorkBase> {
  const repoUrl = parseGithubHttpsRepo(url);
  if (!repoUrl || !repositoryOnGithub(repoUrl)) {
    throw badInput('That isn’t the address of a GitHub repository, such as https://github.com/owner/repo.');
  }
  const wanted = ref.trim();
  if (wanted && (wanted.length > MAX_REF || !isRefName(wanted))) throw badInput('That isn’t the name of a branch.');
  const repository = workspaceRepository(ctx, orgId, repoUrl);
  const startingRef = await startOf(repository, wanted);
  await repository.requireReached(startingRef);
  return { repo_url: repoUrl, starting_ref: startingRef };
}

/** The branch that work begins at and goes into. Pages say "main" where nobody has chosen one. */
export async function startOf(repository: GithubRepository, wanted: string): Promise<string> {
  if (wanted && wanted !== 'main') return wanted;
  const own = await repository.defaultBranch();
  return wanted && wanted !== own && (await repository.hasBranch(wanted)) ? wanted : own;
}

/** The same for a clone, which may also be of a repository that the workspace has no connection to. */
export async function startIfKnown(ctx: ServerContext, orgId: string, url: string, ref: string): Promise<string> {
  if (ref.trim() && ref.trim() !== 'main') return ref.trim();
  try {
    return await startOf(workspaceRepository(ctx, orgId, url), ref.trim());
  } catch (error) {
    if (error instanceof Failure) return ref.trim();
    throw error;
  }
}
