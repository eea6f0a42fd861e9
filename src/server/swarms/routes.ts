import { swarmEndpoints, swarmExportQuery } from '../../common/api/swarms';
import type { App, Person, ServerContext } from '../core/app';
import { notFound } from '../core/failure';
import { serve } from '../core/serve';
import { taggedJson } from '../core/tagged-json';
import { workspaceOf } from '../workspaces/workspace-of';
import {
  approveBuild,
  changeLimits,
  createSwarm,
  deleteSwarm,
  moveSwarm,
  pauseByPerson,
  postDirective,
  rejectBuild,
  resumeSwarm,
  startSwarm,
  stopSwarm,
} from './actions';
import { agentById } from './agent';
import { artifactContent, artifactsOf } from './artifact';
import { exportName, exportSwarm } from './export';
import { snapshotOf } from './snapshot';
import { canEditSwarm, type SwarmRow, swarmFor, swarmsIn } from './swarm';
import { transcriptOf } from './transcript';

export function swarmRoutes(api: App, ctx: ServerContext): void {
  const { db } = ctx;

  const snapshotFor = (person: Person, id: string) =>
    snapshotOf(ctx, id, canEditSwarm(db, person, swarmFor(db, person, id)));

  function act<Input>(
    { person, params }: { person: Person; params: { id: string } },
    action: (ctx: ServerContext, person: Person, swarm: SwarmRow, input: Input) => void,
    input: Input,
  ) {
    action(ctx, person, swarmFor(db, person, params.id), input);
    return snapshotFor(person, params.id);
  }

  serve(api, swarmEndpoints, {
    'GET /swarms': ({ person, query }) => taggedJson(swarmsIn(db, workspaceOf(db, person, query.orgId).id)),
    'POST /swarms': async ({ person, body }) => snapshotFor(person, await createSwarm(ctx, person, body)),
    'GET /swarms/:id': ({ person, params }) => snapshotFor(person, params.id),
    'PATCH /swarms/:id': (call) => act(call, changeLimits, call.body),
    'DELETE /swarms/:id': ({ person, params }) => deleteSwarm(ctx, person, swarmFor(db, person, params.id)),
    'POST /swarms/:id/start': (call) => act(call, startSwarm, undefined),
    'POST /swarms/:id/pause': (call) => act(call, pauseByPerson, undefined),
    'POST /swarms/:id/resume': (call) => act(call, resumeSwarm, undefined),
    'POST /swarms/:id/stop': (call) => act(call, stopSwarm, undefined),
    'POST /swarms/:id/approve': async ({ person, params, body }) => {
      await approveBuild(ctx, person, swarmFor(db, person, params.id), body);
      return snapshotFor(person, params.id);
    },
    'POST /swarms/:id/reject': (call) => act(call, rejectBuild, call.body),
    'POST /swarms/:id/place': (call) => act(call, moveSwarm, call.body),
    'POST /swarms/:id/directives': ({ person, params, body }) =>
      postDirective(ctx, person, swarmFor(db, person, params.id), body),

    'GET /swarms/:id/agents/:agentId/messages': ({ person, params }) => {
      const { id } = swarmFor(db, person, params.id);
      const agent = agentById(db, params.agentId);
      if (agent?.swarm_id !== id) throw notFound('The swarm has no such agent.');
      return transcriptOf(db, agent);
    },
    'GET /swarms/:id/artifacts/:artifactId': ({ person, params }) => {
      const artifact = artifactsOf(db, swarmFor(db, person, params.id).id).find(({ id }) => id === params.artifactId);
      if (!artifact) throw notFound('The swarm has no such file.');
      return { ...artifact, content: artifactContent(db, artifact.id) };
    },
  });

  api.get<{ Params: { id: string } }>(
    '/swarms/:id/export',
    { schema: { querystring: swarmExportQuery } },
    ({ person, params, query }, reply) => {
      const swarm = swarmFor(db, person, params.id);
      const { scope } = swarmExportQuery.parse(query);
      return reply
        .type('application/zip')
        .header('Content-Disposition', `attachment; filename="${exportName(swarm.title, scope)}"`)
        .send(exportSwarm(db, swarm, scope));
    },
  );
}
