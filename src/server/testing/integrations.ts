import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import type { IntegrationConnection } from '../../common/integrations';
import type { RunPromptPayload } from '../../common/worker';
import type { TestPerson } from './server';

export const TOKEN = 'token-secret-0123456789';

/** Connects an app at this address: the person's own Linear, unless `more` says otherwise. */
export async function connectApp(
  person: Pick<TestPerson, 'call'>,
  orgId: string,
  mcpUrl: string,
  more: object = {},
): Promise<IntegrationConnection> {
  const request = { provider: 'linear', scope: 'personal', token: TOKEN, mcpUrl, ...more };
  const { body } = await person.call('POST', `/integrations/${orgId}/connections`, request);
  if (!body.connection) throw new Error(body.error);
  return body.connection;
}

/** Lets a team's agents use the outside servers of tests, whoever connects them. */
export const allowLoopback = (admin: Pick<TestPerson, 'call'>, orgId: string) =>
  admin.call('PATCH', `/integrations/${orgId}/policy`, {
    allowCustomMcp: true,
    customMcpHosts: ['127.0.0.1', 'localhost'],
  });

/** A team of the owner's with these members, by its id. */
export async function teamOf(owner: Pick<TestPerson, 'call'>, ...members: TestPerson[]): Promise<string> {
  const orgId: string = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  const { code } = (await owner.call('POST', `/orgs/${orgId}/invites`, {})).body.invite;
  for (const member of members) await member.call('POST', `/orgs/invites/${code}/join`);
  await allowLoopback(owner, orgId);
  return orgId;
}

export const textOf = ({ content }: CallToolResult) =>
  content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');

/** Connects to one of a run's tool servers as its agent tool does. */
export async function toolClientOf({ mcpServers }: RunPromptPayload, name: string): Promise<Client> {
  const { url, headers } = mcpServers![name]!;
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }) as never);
  return client;
}

/** Speaks to a run's hub. */
export async function hubOf(run: RunPromptPayload) {
  const client = await toolClientOf(run, 'plove_hub');
  const use = async (name: string, args: Record<string, unknown>, timeout = 30_000) =>
    (await client.callTool({ name, arguments: args }, undefined, { timeout })) as CallToolResult;
  return {
    call: (name: string, args: object = {}, timeout?: number) => use('call_tool', { name, arguments: args }, timeout),
    search: async (
      args: Record<string, string> = {},
    ): Promise<{ tools: { name: string }[]; more: string[]; unlisted?: number }> =>
      JSON.parse(textOf(await use('search_tools', args))),
  };
}
