import type { z } from 'zod';
import { AGENT_TOOLS, isCliBackend, type KeyProvider } from '../../common/agent-tools';
import type { NothingLeft } from '../../common/api/endpoint';
import type { newAgent } from '../../common/api/room-agents';
import type { RoomAgent } from '../../common/rooms';
import { preparedRepo } from '../agent-workspace/prepared-repos';
import type { Person, ServerContext } from '../core/app';
import type { Database } from '../core/database';
import { badInput, conflict } from '../core/failure';
import { newId } from '../core/secrets';
import { transaction } from '../core/transaction';
import { startIfKnown } from '../github/check-base';
import { createHostedMachine, requireHosting } from '../hosted/hosted';
import { storeKey } from '../keys/provider-keys';
import { machineLink } from '../machines/link';
import { machineFor } from '../machines/machine';
import { broadcastAgents } from '../rooms/info';
import { requireActive, requireRoomRole } from '../rooms/room';
import { agentRecord, insertSeat, seatOf, seatsOf } from '../rooms/seat';

type NewAgent = z.output<typeof newAgent>;

/** The part of the folder that an agent is limited to, in one way of writing it; null for all of it. */
export function readScope(path: string | null | undefined): string | null {
  const parts = (path ?? '')
    .replaceAll('\\', '/')
    .split('/')
    .filter((part) => part && part !== '.');
  if (parts.includes('..') || /^([A-Za-z]:|~)/.test(path ?? '') || path?.trim().startsWith('/')) {
    throw badInput('The scope is a folder inside the agent’s own, for example backend/.');
  }
  return parts.join('/') || null;
}

/** Two agents of a room don't share a part of the code. Those without a scope don't count. */
export function requireFreeScope(db: Database, roomId: string, scope: string | null, exceptAgentId?: string): void {
  if (!scope) return;
  const other = seatsOf(db, roomId).find(
    ({ id, runtime, status, scope_path }) =>
      id !== exceptAgentId &&
      runtime === 'local' &&
      status !== 'stopped' &&
      scope_path !== null &&
      (`${scope}/`.startsWith(`${scope_path}/`) || `${scope_path}/`.startsWith(`${scope}/`)),
  );
  if (other) throw conflict(`${other.label} works in ${other.scope_path} already. Choose another folder.`);
}

const KEY_FIELDS: Record<KeyProvider, keyof NewAgent & `${string}piKey`> = {
  cursor: 'apiKey',
  anthropic: 'anthropicApiKey',
  openai: 'openaiApiKey',
};

/** Where the agent works: on a machine of the person or the team, or on this server. */
async function findPlace(ctx: ServerContext, person: Person, orgId: string, agentId: string, wanted: NewAgent) {
  const scope = readScope(wanted.scopePath);
  if (wanted.runtime === 'cloud') {
    if (!wanted.repoUrl && isCliBackend(wanted.backend)) {
      throw badInput(`${AGENT_TOOLS[wanted.backend].name} in the cloud needs a GitHub repository.`);
    }
    if (wanted.repoUrl && !/^https:\/\/[\w.-]+\/[\w./-]+$/.test(wanted.repoUrl)) {
      throw badInput('That isn’t the web address of a repository.');
    }
    requireHosting(ctx);
    return {
      machineId: null,
      repoPath: null,
      scope: null,
      repoUrl: wanted.repoUrl ?? null,
      startingRef: wanted.repoUrl && (await startIfKnown(ctx, orgId, wanted.repoUrl, wanted.startingRef ?? '')),
      branch: wanted.repoUrl ? `nuvra/${agentId.slice(-8)}` : null,
    };
  }
  if (!wanted.machineId) throw badInput('Choose the machine on which the agent works.');
  if (!wanted.repoPath) throw badInput('Pick the folder in which the agent works.');
  const machine = machineFor(ctx.db, person, wanted.machineId);
  const prepared = preparedRepo(ctx.db, machine.id, wanted.repoPath);
  if (prepared) return { machineId: machine.id, repoPath: wanted.repoPath, scope, ...prepared };
  // The machine itself knows whether the folder is there and allowed.
  await machineLink(ctx).request(machine.id, 'worker:list-dirs', { path: wanted.repoPath });
  const git = await machineLink(ctx)
    .request(machine.id, 'worker:workspace-git', { repoPath: wanted.repoPath })
    .then(
      ({ snapshot: { branch, remoteUrl } }) => ({
        branch: branch === 'HEAD' ? null : branch,
        originUrl: remoteUrl ?? '',
      }),
      () => ({ branch: null, originUrl: '' }),
    );
  return { machineId: machine.id, repoPath: wanted.repoPath, scope, repoUrl: null, startingRef: null, ...git };
}

export async function addAgent(
  ctx: ServerContext,
  person: Person,
  roomId: string,
  wanted: NewAgent,
): Promise<RoomAgent> {
  const { db } = ctx;
  const { label, face, backend, runtime, authMode, planMode, modelId, autoCreatePR, seedContext, ...rest } = wanted;
  const { machineId, repoPath, scopePath, repoUrl, startingRef, hasRepo, ...keys } = rest;
  const { apiKey, anthropicApiKey, openaiApiKey, ...unstored } = keys;
  unstored satisfies NothingLeft;
  const access = requireActive(requireRoomRole(db, person, roomId, 'manage'));
  requireFreeScope(db, roomId, runtime === 'local' ? readScope(scopePath) : null);
  const id = newId('agt_');
  const place = await findPlace(ctx, person, access.room.org_id, id, wanted);
  return transaction(ctx, () => {
    // The machine may have taken its time to answer.
    requireActive(requireRoomRole(db, person, roomId, 'manage'));
    requireFreeScope(db, roomId, place.scope);
    // Typed keys are kept for the way of signing in that needs them, and for no other.
    if (authMode === 'byok') {
      for (const provider of Object.keys(KEY_FIELDS) as KeyProvider[]) {
        const key = keys[KEY_FIELDS[provider]];
        if (typeof key === 'string' && key.trim()) storeKey(ctx, person.id, provider, key);
      }
    }
    const host = place.machineId ? null : createHostedMachine(ctx, id, person.id);
    insertSeat(db, {
      id,
      room_id: roomId,
      label,
      face: face ? JSON.stringify(face) : null,
      backend,
      runtime,
      auth_mode: authMode,
      plan_mode: +planMode,
      model_id: modelId || 'auto',
      machine_id: host?.machineId ?? place.machineId,
      repo_path: host?.folder ?? place.repoPath,
      scope_path: place.scope,
      repo_url: place.repoUrl,
      origin_url: 'originUrl' in place ? place.originUrl : null,
      starting_ref: place.startingRef || null,
      branch: place.branch,
      auto_create_pr: +autoCreatePR,
      seed_context: +seedContext,
      created_by: person.id,
    });
    broadcastAgents(ctx, roomId);
    return agentRecord(db, seatOf(db, roomId, id));
  });
}
