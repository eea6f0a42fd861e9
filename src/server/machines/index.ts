import { z } from 'zod';
import { nameText } from '../../common/api/name-text';
import type { Feature } from '../core/app';
import { badInput, notFound } from '../core/failure';
import { isManager, requireManager, requireTeam, roleIn, workspaceOf } from '../workspaces/workspace-of';
import { machineLink } from './link';
import {
  machineById,
  machineFor,
  machineRecord,
  machinesOf,
  managedMachine,
  removeMachine,
  runBooks,
  sendMachineSettings,
} from './machine';
import { machineMigrations } from './schema';
import { installScript, setupCommands } from './setup-commands';
import { connectMachine, createSetupToken, pendingTokens, setupTokenById } from './setup-tokens';

const machineName = nameText.max(60, 'The name can have at most 60 characters.');

/** A whole path, on whatever system the machine runs; "~" is its worker's home. */
const folder = z
  .string()
  .trim()
  .regex(/^(\/|~$|~[/\\]|[A-Za-z]:[/\\]|\\\\)/, 'Give the whole path of the folder, for example /home/you/code.');

const access = {
  visibility: z.enum(['everyone', 'admins', 'selected']),
  memberIds: z.array(z.string()),
  keyPolicy: z.enum(['team_keys', 'machine']),
};

const machinePatch = z
  .object({
    name: machineName.min(1, 'The machine needs a name.'),
    maxConcurrent: z.int('Choose 1 to 16 runs.').min(1, 'Choose 1 to 16 runs.').max(16, 'Choose 1 to 16 runs.'),
    allowedRoots: z.array(folder).max(100, 'A machine can have at most 100 allowed folders.'),
    terminalEnabled: z.boolean(),
    ...access,
  })
  .partial();

const tokenRequest = z.object({
  kind: z.enum(['personal', 'team']),
  orgId: z.string().nullish(),
  name: machineName.default(''),
  visibility: access.visibility.default('everyone'),
  memberIds: access.memberIds.default([]),
  keyPolicy: access.keyPolicy,
  maxUses: z.int().min(1).max(50, 'One token can connect at most 50 machines.'),
});

const connectRequest = z.object({
  token: z.string(),
  hostname: nameText.min(1).max(255),
  os: z.string().max(40),
  arch: z.string().max(40),
  name: machineName.optional(),
});

const machineParams = z.object({ id: z.string() });
type MachineRequest = { Params: z.infer<typeof machineParams> };

export const machines: Feature = {
  name: 'machines',
  migrations: machineMigrations,
  register(api, ctx, site) {
    const { db, events } = ctx;
    // Opens the workers' door.
    machineLink(ctx);

    /** People who left meanwhile drop out of the choice; the app may still send them. */
    const membersAmong = (orgId: string, ids: string[]) => [...new Set(ids)].filter((id) => roleIn(db, orgId, id));

    api.get<{ Querystring: { orgId?: string } }>('/machines', ({ person, query }) => {
      const workspace = workspaceOf(db, person, query.orgId);
      const canAddTeam = !workspace.isPersonal && isManager(workspace);
      return {
        machines: machinesOf(ctx, person, query.orgId),
        tokens: [...pendingTokens(db, person, null), ...(canAddTeam ? pendingTokens(db, person, workspace.id) : [])],
        canAddTeam,
      };
    });

    api.patch(
      '/machines/:id',
      { schema: { params: machineParams, body: machinePatch } },
      ({ person, params, body }) => {
        const machine = managedMachine(db, person, params.id);
        const { visibility, memberIds, keyPolicy, terminalEnabled } = body;
        const changesAccess = [visibility, memberIds, keyPolicy, terminalEnabled].some((field) => field !== undefined);
        if (changesAccess && !machine.org_id)
          throw badInput('Only you can use this machine, so it has no access settings.');
        const members = memberIds && membersAmong(machine.org_id!, memberIds);
        db.prepare(
          `UPDATE machines SET name = ?, max_concurrent = ?, allowed_roots = ?, visibility = ?, member_ids = ?,
             key_policy = ?, terminal_enabled = ? WHERE id = ?`,
        ).run(
          body.name ?? machine.name,
          body.maxConcurrent ?? machine.max_concurrent,
          body.allowedRoots ? JSON.stringify([...new Set(body.allowedRoots)]) : machine.allowed_roots,
          visibility ?? machine.visibility,
          members ? JSON.stringify(members) : machine.member_ids,
          keyPolicy ?? machine.key_policy,
          terminalEnabled === undefined ? machine.terminal_enabled : +terminalEnabled,
          machine.id,
        );
        const changed = machineById(db, machine.id)!;
        if (body.maxConcurrent !== undefined || body.allowedRoots) sendMachineSettings(ctx, changed);
        return { machine: machineRecord(ctx, person, changed) };
      },
    );

    api.delete<MachineRequest>('/machines/:id', ({ person, params }, reply) => {
      removeMachine(ctx, managedMachine(db, person, params.id));
      return reply.status(204).send();
    });

    api.get<MachineRequest>('/machines/:id/runs', ({ person, params }) => {
      const { id } = machineFor(db, person, params.id);
      return { runs: runBooks(ctx).flatMap((book) => book.roomRunsOn(id)) };
    });

    api.post('/machines/tokens', { schema: { body: tokenRequest } }, ({ person, body }) => {
      const orgId = body.kind === 'team' ? requireManager(requireTeam(workspaceOf(db, person, body.orgId))).id : null;
      const memberIds = orgId ? membersAmong(orgId, body.memberIds) : [];
      return db.transaction(() => {
        const { token, info } = createSetupToken(db, person, { ...body, orgId, memberIds });
        return { info, commands: setupCommands(ctx, token) };
      })();
    });

    api.delete<MachineRequest>('/machines/tokens/:id', ({ person, params }, reply) => {
      const token = setupTokenById(db, params.id);
      if (!token || (!token.org_id && token.person_id !== person.id)) throw notFound();
      if (token.org_id) requireManager(workspaceOf(db, person, token.org_id));
      db.prepare('DELETE FROM setup_tokens WHERE id = ?').run(token.id);
      return reply.status(204).send();
    });

    api.post(
      '/machines/connect',
      { config: { open: true }, bodyLimit: 16_384, schema: { body: connectRequest } },
      ({ body }) => connectMachine(db, body),
    );

    site.get('/install.sh', (_request, reply) =>
      reply.type('text/plain; charset=utf-8').send(installScript(ctx.config.cliPackage)),
    );

    // Who is out of a team connects no more machines to it.
    events.on('member-gone', (orgId, personId) => {
      db.prepare('DELETE FROM setup_tokens WHERE org_id = ? AND person_id = ?').run(orgId, personId);
    });
    events.on('workspace-ending', (orgId) => {
      const rows = db.prepare<[string], { id: string }>('SELECT id FROM machines WHERE org_id = ?').all(orgId);
      for (const { id } of rows) removeMachine(ctx, machineById(db, id)!);
    });
  },
};
