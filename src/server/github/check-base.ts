import { z } from 'zod';
import { parseGithubHttpsRepo } from '../../common/github-repo';
import { isRefName } from '../../main/worker/workspace/git-input';
import type { ServerContext } from '../core/app';
import { badInput } from '../core/failure';
import { repositoryOnGithub, workspaceRepository } from './repository';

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
  const branch = (await repository.read('', z.object({ default_branch: z.string() }))).default_branch;
  const startingRef = wanted || branch;
  await repository.requireReached(startingRef);
  return { repo_url: repoUrl, starting_ref: startingRef };
}
