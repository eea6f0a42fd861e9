import { z } from 'zod';
import { untilClosed } from '../approvals/approvals';
import type { Feature } from '../core/app';
import { conflict } from '../core/failure';
import { machineLink } from '../machines/link';
import { type MachineRow, machineFor } from '../machines/machine';
import { workspaceOf } from '../workspaces/workspace-of';
import { agentFolder } from './agent-folder';
import { actOnGit, openPullRequest, readCommit, readGit } from './git';
import { readGitAction } from './git-actions';
import { passGitGate } from './git-gate';
import { preparedRepoMigration, prepareRepo } from './prepared-repos';
import { sandboxAuth, syncTerminal, terminalSyncMigration } from './sandbox';
import { serveTerminals } from './terminals';

const agentParams = z.object({ roomId: z.string(), agentId: z.string() });
const machineParams = z.object({ id: z.string() });
const path = z.object({ path: z.string().default('') });

const pullRequestText = z.object({
  title: z.string().trim().min(1, 'Give the pull request a title.').max(256),
  body: z.string().default(''),
});
const pickRequest = z.object({ machineId: z.string().nullish() });
const prepareRequest = z.object({
  repoUrl: z.string().trim().min(1, 'Choose a repository.').max(500),
  startingRef: z.string().default(''),
  orgId: z.string().nullish(),
});

/** What people see and do in the folders where agents work: files, git, terminals, and folders for new agents. */
export const agentWorkspace: Feature = {
  name: 'agent-workspace',
  migrations: [preparedRepoMigration, terminalSyncMigration],
  register(api, ctx) {
    const { db } = ctx;
    const link = machineLink(ctx);
    serveTerminals(ctx);

    const agent = '/rooms/:roomId/agents/:agentId';
    api.get(
      `${agent}/workspace/files`,
      { schema: { params: agentParams, querystring: path } },
      ({ person, params, query }) => agentFolder(ctx, person, params, 'read').ask('worker:workspace-dir', query),
    );
    api.get(
      `${agent}/workspace/file`,
      { schema: { params: agentParams, querystring: path } },
      async ({ person, params, query }) =>
        (await agentFolder(ctx, person, params, 'read').ask('worker:workspace-file', query)).file,
    );
    api.get(
      `${agent}/workspace/search`,
      { schema: { params: agentParams, querystring: z.object({ q: z.string().default('') }) } },
      ({ person, params, query }) =>
        agentFolder(ctx, person, params, 'read').ask('worker:workspace-search', { query: query.q }),
    );
    api.get(`${agent}/workspace/git`, { schema: { params: agentParams } }, ({ person, params }) =>
      readGit(ctx, agentFolder(ctx, person, params, 'read')),
    );
    api.get(
      `${agent}/workspace/git/show`,
      { schema: { params: agentParams, querystring: z.object({ sha: z.string() }) } },
      ({ person, params, query }) => readCommit(agentFolder(ctx, person, params, 'read'), query.sha),
    );
    api.post(
      `${agent}/workspace/git/pr`,
      { schema: { params: agentParams, body: pullRequestText } },
      async ({ person, params, body }, reply) => {
        const asked = agentFolder(ctx, person, params, 'work');
        await passGitGate(ctx, person, asked, { action: 'pr', title: body.title }, untilClosed(reply));
        // The room may have taken its time.
        const folder = agentFolder(ctx, person, params, 'work');
        await openPullRequest(ctx, folder, body);
        return readGit(ctx, folder);
      },
    );
    api.post(
      `${agent}/workspace/git/:action`,
      { schema: { params: agentParams.extend({ action: z.string() }) } },
      async ({ person, params, body }, reply) => {
        const asked = agentFolder(ctx, person, params, 'work');
        const action = readGitAction(params.action, body, asked.room.integration_branch);
        await passGitGate(ctx, person, asked, action, untilClosed(reply));
        const folder = agentFolder(ctx, person, params, 'work');
        await actOnGit(ctx, folder, action);
        return readGit(ctx, folder);
      },
    );

    api.get(`${agent}/sandbox/auth`, { schema: { params: agentParams } }, ({ person, params }) =>
      sandboxAuth(ctx, person, params.roomId, params.agentId),
    );
    api.post(`${agent}/sandbox/terminal-sync`, { schema: { params: agentParams } }, async ({ person, params }) => ({
      imported: await syncTerminal(ctx, person, params.roomId, params.agentId),
    }));

    api.get(
      '/machines/:id/dirs',
      { schema: { params: machineParams, querystring: path } },
      ({ person, params, query }) => link.request(machineFor(db, person, params.id).id, 'worker:list-dirs', query),
    );
    api.post('/workers/pick-folder', { schema: { body: pickRequest } }, ({ person, body: { machineId } }) =>
      link.request(machineId ? machineFor(db, person, machineId).id : ownComputer(person), 'worker:pick-folder', {}),
    );
    api.post(
      '/machines/:id/prepare-repo',
      { schema: { params: machineParams, body: prepareRequest } },
      async ({ person, params, body }) => {
        const machine = machineFor(db, person, params.id);
        const { id: orgId } = workspaceOf(db, person, body.orgId);
        return { path: await prepareRepo(ctx, machine, { ...body, orgId }) };
      },
    );

    /** The computer at which the person most likely sits. */
    function ownComputer(person: { id: string }): string {
      const own = db
        .prepare<[string], MachineRow>(
          `SELECT * FROM machines WHERE person_id = ? AND org_id IS NULL AND hosted_agent IS NULL AND client = 'desktop'
           ORDER BY last_seen_at DESC`,
        )
        .all(person.id)
        .find(({ id }) => link.online(id));
      if (!own) throw conflict('None of your computers is connected. Start Nuvra on the one with the folder.');
      return own.id;
    }
  },
};
