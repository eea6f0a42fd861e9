import { AGENT_TOOLS } from '../../common/agent-tools';
import { isPersonalOrganizationId } from '../../common/workspaces';
import type { ServerContext } from '../core/app';
import { keysOf } from '../keys/backend-keys';
import { githubToken } from '../keys/github';
import { keyEnv, usesTeamKeys } from '../runs/key-env';
import type { JobRow } from './job';
import { JobFailure } from './owner';

/** The keys that go along with a job's run. A subscription's sign-in lives in one room agent's home, so it can't serve. */
export function jobKeys(ctx: ServerContext, job: JobRow): Record<string, string> {
  const { backend, org_id: orgId } = job;
  if (job.machine_id) {
    const onlyTeamKeys = usesTeamKeys(ctx.db, job.machine_id);
    // A personal workspace has no keys but its person's.
    const personId = isPersonalOrganizationId(orgId) ? job.person_id : '';
    return onlyTeamKeys ? keyEnv(ctx, { backend, personId, orgId, onlyTeamKeys }) : {};
  }
  const env = keyEnv(ctx, { backend, personId: job.person_id, orgId, onlyTeamKeys: false });
  if (Object.keys(env).length > 0 || AGENT_TOOLS[backend].hasFreeModels) return env;
  throw new JobFailure(
    'needs_key',
    `Background work on the server needs an API key for ${AGENT_TOOLS[backend].name}. Add one in the settings, or choose a machine.`,
  );
}

/** An agent can read the job's secrets, and what it writes is shown to the team or sent to GitHub. */
export function withoutSecrets(
  ctx: ServerContext,
  job: Pick<JobRow, 'backend' | 'person_id' | 'org_id'>,
  text: string,
): string {
  const keys = [job.person_id, ''].flatMap((personId) => keysOf(ctx, job.backend, personId, job.org_id));
  const secrets = [githubToken(ctx, job.org_id), ...keys.map(({ key }) => key)];
  return secrets.reduce<string>((rest, secret) => (secret ? rest.replaceAll(secret, '***') : rest), text);
}
