import { fullToolName, type IntegrationBundle } from '../../common/integrations';
import type { Database } from '../core/database';
import { roleIn } from '../workspaces/workspace-of';
import { type ConnectionRow, connectionById, connectionsFor } from './connection';
import { hasTools, type ToolRow, toolsOf } from './connection-tool';
import { leasedConnections } from './lease';
import { policyOf, whyNotAllowed } from './policy';
import { offInRoom } from './room-switch';
import { whoElseReaches } from './who-else-reaches';

/** Who wants to use outside tools, and where. */
export interface Grantee {
  orgId: string;
  personId: string;
  /** Only the id of a real room. */
  roomId?: string;
  /** For work that others direct too, which gets nobody's personal account. */
  teamOnly?: boolean;
  /** The providers that it is limited to; empty or absent for all. */
  providers?: string[];
  /** Only this connection, whichever now stands in front of it. */
  connectionId?: string;
}

/** A connection that somebody has, and why nothing may be called through it now, where that is so. */
export interface Grant {
  connection: ConnectionRow;
  source: 'own' | 'lease' | 'team';
  refusal?: string;
}

/**
 * Of each app one connection: a leased one, else the person's own, else the team's. One that never worked, or that the
 * workspace doesn't allow, stands in front of none. Never cached.
 */
export function grantsFor(db: Database, who: Grantee, policy = policyOf(db, who.orgId)): Grant[] {
  const { orgId, personId, roomId, teamOnly, providers = [], connectionId } = who;
  if (!roleIn(db, orgId, personId)) return [];
  const connections = connectionsFor(db, orgId, personId);
  const from = (source: Grant['source'], rows: ConnectionRow[]) => rows.map((connection) => ({ connection, source }));
  const own = connections.filter(({ scope }) => scope === 'personal');
  const team = connections.filter(({ scope }) => scope === 'org');
  const personal = teamOnly
    ? []
    : [...from('lease', leasedConnections(db, orgId, personId, roomId)), ...from('own', own)];
  const off = roomId ? offInRoom(db, roomId) : [];

  function refusalOf(connection: ConnectionRow): string | undefined {
    const { id, provider, label } = connection;
    if (providers.length > 0 && !providers.includes(provider)) return `${label} isn’t among the tools of this run.`;
    if (off.includes(id)) return `${label} is switched off in this room.`;
    return whyNotAllowed(policy, connection);
  }

  const all: Grant[] = [...personal, ...from('team', team)].map((grant) => ({
    ...grant,
    refusal: refusalOf(grant.connection),
  }));
  const chosen = new Map<string, Grant>();
  for (const grant of all) {
    const { id, provider } = grant.connection;
    if (connectionId && id !== connectionId) continue;
    const app = provider === 'custom' ? id : provider;
    const before = chosen.get(app);
    if (!before || (!isUsable(db, before) && isUsable(db, grant))) chosen.set(app, grant);
  }
  return [...chosen.values()];
}

const isUsable = (db: Database, { connection, refusal }: Grant) => !refusal && hasTools(db, connection.id);

export interface GrantedTool extends Grant {
  tool: ToolRow;
  /** With its provider before it. */
  name: string;
}

/**
 * Who gets what: the tools of the granted connections, or only the one of that full name. Searching, calling and the
 * bundle all go by it; a tool with a `refusal` is neither shown nor called.
 */
export function resolveTools(db: Database, who: Grantee, only?: string): GrantedTool[] {
  const policy = policyOf(db, who.orgId);
  const [allowed, blocked] = [new Set(policy.toolAllowlist), new Set(policy.blockedTools)];

  function refusalOf({ connection, source }: Grant, tool: ToolRow, name: string): string | undefined {
    if (blocked.has(name)) return 'This tool is blocked in this workspace.';
    if (allowed.size > 0 && !allowed.has(name)) return 'This tool isn’t on the workspace’s allowlist.';
    if (!tool.is_write) return undefined;
    if (source === 'team' && connection.team_access === 'read') return `Agents can only read ${connection.label}.`;
    if (policy.externalWrites !== 'disabled') return undefined;
    return 'This workspace doesn’t let agents write to outside services. Tell the person what you would have sent.';
  }

  return grantsFor(db, who, policy).flatMap((grant) => {
    const prefix = fullToolName(grant.connection.provider, '');
    if (only !== undefined && !only.startsWith(prefix)) return [];
    return toolsOf(db, grant.connection.id, only?.slice(prefix.length)).map((tool) => {
      const name = prefix + tool.name;
      return { ...grant, tool, name, refusal: grant.refusal ?? refusalOf(grant, tool, name) };
    });
  });
}

/** Why a call that was held for a connection can't go through it any more; undefined while it can. */
export function whyWithdrawn(db: Database, who: Grantee, connectionId: string, name: string): string | undefined {
  const [found] = resolveTools(db, { ...who, connectionId }, name);
  if (found) return found.refusal;
  if (!roleIn(db, who.orgId, who.personId)) {
    return 'The person whom this was for has left the workspace, so it wasn’t sent.';
  }
  const connection = connectionById(db, connectionId);
  const isLent = connection?.scope === 'personal' && connection.person_id !== who.personId;
  return isLent
    ? 'The account that this was held for isn’t lent any more, so it wasn’t sent.'
    : 'The connection that this was held for can’t be used any more, so it wasn’t sent.';
}

const SOURCES = { own: 'your connection', lease: 'a teammate’s connection on lease', team: 'the team connection' };

/** What agents can use now. A connection that fails says so in its own row. */
export function bundleFor(db: Database, who: Grantee): IntegrationBundle {
  const tools = resolveTools(db, who).filter(({ refusal, connection }) => !refusal && connection.health !== 'error');
  const preamble = [...new Set(tools.map(({ connection }) => connection))].map((connection) => {
    const its = tools.filter((each) => each.connection === connection);
    const rights = its.some(({ tool }) => tool.is_write) ? 'read and write' : 'read only';
    const count = `${its.length} ${its.length === 1 ? 'tool' : 'tools'}`;
    return `${connection.label}: ${count} through ${SOURCES[its[0]!.source]}, ${rights}.`;
  });
  return { bundle: tools.map(({ name }) => name), preamble: [...preamble, ...whoElseReaches(db, who)] };
}
