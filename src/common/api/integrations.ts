import { z } from 'zod';
import type { TriggerType } from '../automations';
import type { InstantApp, InstantTool, RoomInstantState } from '../hosted-apps';
import type { IntegrationCatalogPage } from '../integration-catalog';
import {
  type ConnectField,
  type ConnectionLease,
  type IntegrationAuditEntry,
  type IntegrationBundle,
  type IntegrationConnection,
  type IntegrationConnections,
  type IntegrationPolicy,
  MAX_LEASE_MINUTES,
  MIN_LEASE_MINUTES,
  type RoomIntegrations,
} from '../integrations';
import { editedFrom } from './edited-from';
import { answer, type Endpoints } from './endpoint';

const scope = z.enum(['org', 'personal']);
const label = z.string().trim().max(80, 'A name can be 80 characters long at most.');
const mcpUrl = z.string().trim().max(2000, 'That address is too long.');
const token = z
  .string()
  .trim()
  .min(1, 'The token is empty.')
  .max(8000, 'That is too long for a token.')
  .regex(/^[ -~]*$/, 'A token holds only plain letters, digits and signs, on one line.');

const newConnection = z.object({
  provider: z.string().max(80),
  scope,
  token: token.optional(),
  credentials: z.record(z.string(), z.string()).optional(),
  mcpUrl: mcpUrl.optional(),
  label: label.optional(),
  authHeader: z.string().trim().max(200).optional(),
  expiresAt: z.number().int().min(0, 'That expiry lies too far back.').max(8.64e15).nullish(),
});
export type NewConnection = z.output<typeof newConnection>;

const connectionPatch = z.object({
  teamAccess: z.enum(['read', 'read_write']).optional(),
  securityReviewed: z.boolean().optional(),
  token: token.optional(),
  mcpUrl: mcpUrl.min(1, 'The address is empty.').optional(),
});
export type ConnectionPatch = z.output<typeof connectionPatch>;

const leaseRequest = z.object({
  connectionId: z.string(),
  reason: z.string().trim().max(500, 'A reason can be 500 characters long at most.').default(''),
  roomId: z.string().optional(),
});
export type LeaseRequest = z.output<typeof leaseRequest>;

const DURATION = `A lease lasts between ${MIN_LEASE_MINUTES} and ${MAX_LEASE_MINUTES} whole minutes.`;
const names = z.array(z.string().max(2500, 'One of these lines is too long to be a name.'));

const policyPatch = z
  .object({
    instantEnabled: z.boolean(),
    externalWrites: z.enum(['allow', 'approval', 'disabled']),
    holdsAutomations: z.boolean(),
    allowLeasing: z.boolean(),
    leaseTtlMinutes: z.int(DURATION).min(MIN_LEASE_MINUTES, DURATION).max(MAX_LEASE_MINUTES, DURATION),
    leaseSlackNotify: z.boolean(),
    allowCustomMcp: z.boolean(),
    toolAllowlist: names,
    blockedTools: names,
    customMcpHosts: names,
  })
  .partial()
  .extend(editedFrom);

const catalogQuery = z.object({
  page: z.coerce.number<number>().int().min(0).default(0),
  pageSize: z.coerce.number<number>().int().min(1).max(100).default(25),
  category: z.string().optional(),
  q: z.string().default(''),
  sort: z.enum(['popular', 'name']).default('popular'),
});
export type CatalogQuery = z.output<typeof catalogQuery>;

const connection = answer<{ connection: IntegrationConnection }>();
const lease = answer<{ lease: ConnectionLease }>();
const policy = answer<{ policy: IntegrationPolicy }>();
const signIn = answer<{ url: string }>();

export const integrationEndpoints = {
  'GET /integrations/:orgId/catalog': { query: catalogQuery, answer: answer<IntegrationCatalogPage>() },
  'GET /integrations/:orgId/bundle': { answer: answer<IntegrationBundle>() },

  'GET /integrations/:orgId/connections': { answer: answer<IntegrationConnections>() },
  'POST /integrations/:orgId/connections': { body: newConnection, answer: connection },
  'POST /integrations/:orgId/connections/:id/test': { answer: connection },
  'PATCH /integrations/:orgId/connections/:id': { body: connectionPatch, answer: connection },
  'DELETE /integrations/:orgId/connections/:id': {},
  'GET /integrations/:orgId/connections/:id/trigger-types': { answer: answer<{ types: TriggerType[] }>() },
  'POST /integrations/:orgId/custom/oauth/start': {
    body: z.object({ mcpUrl, label: label.optional(), returnTo: z.string().optional() }),
    answer: signIn,
  },
  'GET /integrations/:orgId/composio/connect-fields': {
    query: z.object({ provider: z.string() }),
    answer: answer<{ fields: ConnectField[]; helpUrl?: string }>(),
  },
  'POST /integrations/:orgId/composio/oauth/start': {
    body: z.object({ provider: z.string(), scope, label: label.optional(), returnTo: z.string().optional() }),
    answer: signIn,
  },

  'GET /integrations/:orgId/leases': { answer: answer<{ leases: ConnectionLease[] }>() },
  'POST /integrations/:orgId/leases': { body: leaseRequest, answer: lease },
  'POST /integrations/:orgId/leases/:id/decide': { body: z.object({ approve: z.boolean() }), answer: lease },
  'POST /integrations/:orgId/leases/:id/revoke': { answer: lease },

  'GET /integrations/:orgId/policy': { answer: policy },
  'PATCH /integrations/:orgId/policy': { body: policyPatch, answer: policy },
  'GET /integrations/:orgId/audit': { answer: answer<{ audit: IntegrationAuditEntry[] }>() },

  'GET /integrations/:orgId/rooms/:roomId/integrations': { answer: answer<RoomIntegrations>() },
  'PUT /integrations/:orgId/rooms/:roomId/team-connections/:id': {
    body: z.object({ enabled: z.boolean() }),
    answer: answer<RoomIntegrations>(),
  },

  'GET /integrations/:orgId/instant/apps': {
    query: z.object({ q: z.string().optional() }),
    answer: answer<{ apps: InstantApp[] }>(),
  },
  'GET /integrations/:orgId/instant/apps/:toolkit/tools': {
    answer: answer<{ tools: InstantTool[]; priceLabel?: string }>(),
  },
  'GET /integrations/:orgId/rooms/:roomId/instant': { answer: answer<RoomInstantState>() },
  'PUT /integrations/:orgId/rooms/:roomId/instant': {
    body: z.object({ toolkit: z.string(), enabled: z.boolean() }),
    answer: answer<RoomInstantState>(),
  },
} satisfies Endpoints;
