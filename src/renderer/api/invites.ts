import type { accountEndpoints } from '../../common/api/accounts';
import type { InviteLink, roomEndpoints } from '../../common/api/rooms';
import type { workspaceEndpoints } from '../../common/api/workspaces';
import type { OrgInvite } from '../../common/workspaces';
import { client, quiet } from './client';
import { waitForAuthToken } from './token';

const call = client<typeof roomEndpoints & typeof workspaceEndpoints & typeof accountEndpoints>();

export const createInviteLink = (
  id: string,
  { maxUses = null, role = 'viewer' }: { maxUses?: number | null; role?: InviteLink['role'] } = {},
) => call('POST /auth/:id/invite', { params: { id }, body: { maxUses, role }, ...quiet('Failed to create invite') });

export const listInviteLinks = async (id: string) =>
  (await call('GET /auth/:id/invites', { params: { id }, ...quiet('Failed to list invites') })).invites ?? [];

export const revokeInviteLink = (code: string) =>
  call('DELETE /auth/invite/:code', { params: { code }, ...quiet('Failed to revoke invite') });

export const sendInviteEmails = (id: string, body: { emails: string[]; role: InviteLink['role'] }) =>
  call('POST /auth/:id/invite/email', { params: { id }, body, ...quiet('Failed to send invites') });

/** Joining needs a sign-in for certain: without one nothing is sent. */
export async function joinViaInvite(code: string): Promise<{ roomId: string }> {
  const token = await waitForAuthToken();
  if (!token) throw new Error('Authentication required — try refreshing, then open the invite again');
  return call('POST /auth/invite/:code/join', {
    params: { code },
    json: true,
    headers: { Authorization: `Bearer ${token}` },
    ...quiet('Failed to join'),
  });
}

/** Whether the server can send mail; a refusal reads as no. */
export async function fetchMailStatus(): Promise<{ enabled: boolean }> {
  try {
    return await call('GET /auth/mail-status', { failure: 'fixed' });
  } catch (error) {
    if (error instanceof TypeError) throw error;
    return { enabled: false };
  }
}

export const fetchOrgInvites = (id: string) =>
  call('GET /orgs/:id/invites', {
    params: { id },
    failure: 'fixed',
    fallback: 'Failed to fetch invites',
  }).then(({ invites }) => invites ?? []);

export const createOrgInvite = (id: string, body: { role?: OrgInvite['role'] } = {}) =>
  call('POST /orgs/:id/invites', { params: { id }, body, ...quiet('Failed to create invite') }).then(
    ({ invite }) => invite,
  );

export const revokeOrgInvite = (id: string, code: string) =>
  call('DELETE /orgs/:id/invites/:code', { params: { id, code }, ...quiet('Failed to revoke invite') });

export const sendOrgInviteEmails = (id: string, body: { emails: string[]; role: OrgInvite['role'] }) =>
  call('POST /orgs/:id/invites/email', { params: { id }, body, ...quiet('Failed to send invites') });
