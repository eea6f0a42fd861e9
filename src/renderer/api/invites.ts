import type { accountEndpoints } from '../../common/api/accounts';
import type { workspaceEndpoints } from '../../common/api/workspaces';
import type { InviteEmailResult, OrgInvite } from '../../common/workspaces';
import { client } from './client';
import { apiJson, apiSend, segment } from './request';
import { waitForAuthToken } from './token';

const callAccounts = client<typeof accountEndpoints>();

const callWorkspaces = client<typeof workspaceEndpoints>();

export interface InviteLink {
  code: string;
  role: 'viewer' | 'editor';
  maxUses: number | null;
  useCount: number;
  createdAt: number;
  expiresAt: number | null;
}

export const createInviteLink = (
  roomId: string,
  { maxUses = null, role = 'viewer' }: { maxUses?: number | null; role?: InviteLink['role'] } = {},
) =>
  apiJson<InviteLink>(`/auth/${segment(roomId)}/invite`, {
    method: 'POST',
    body: { maxUses, role },
    failure: 'quiet',
    fallback: 'Failed to create invite',
  });

export const listInviteLinks = async (roomId: string) =>
  (
    await apiJson<{ invites?: InviteLink[] }>(`/auth/${segment(roomId)}/invites`, {
      failure: 'quiet',
      fallback: 'Failed to list invites',
    })
  ).invites ?? [];

export const revokeInviteLink = (code: string) =>
  apiSend(`/auth/invite/${segment(code)}`, {
    method: 'DELETE',
    failure: 'quiet',
    fallback: 'Failed to revoke invite',
  });

const sendEmails = (path: string, data: { emails: string[]; role: string }) =>
  apiJson<InviteEmailResult>(path, {
    method: 'POST',
    body: data,
    failure: 'quiet',
    fallback: 'Failed to send invites',
  });

export const sendInviteEmails = (roomId: string, data: { emails: string[]; role: InviteLink['role'] }) =>
  sendEmails(`/auth/${segment(roomId)}/invite/email`, data);

/** Joining needs a sign-in for certain: without one nothing is sent. */
export async function joinViaInvite(code: string): Promise<{ roomId: string }> {
  const token = await waitForAuthToken();
  if (!token) throw new Error('Authentication required — try refreshing, then open the invite again');
  return apiJson(`/auth/invite/${segment(code)}/join`, {
    method: 'POST',
    json: true,
    headers: { Authorization: `Bearer ${token}` },
    failure: 'quiet',
    fallback: 'Failed to join',
  });
}

/** Whether the server can send mail; a refusal reads as no. */
export async function fetchMailStatus(): Promise<{ enabled: boolean }> {
  try {
    return await callAccounts('GET /auth/mail-status', { failure: 'fixed' });
  } catch (error) {
    if (error instanceof TypeError) throw error;
    return { enabled: false };
  }
}

export const fetchOrgInvites = async (id: string) =>
  (
    await callWorkspaces('GET /orgs/:id/invites', {
      params: { id },
      failure: 'fixed',
      fallback: 'Failed to fetch invites',
    })
  ).invites ?? [];

export const createOrgInvite = async (id: string, body: { role?: OrgInvite['role'] } = {}) =>
  (
    await callWorkspaces('POST /orgs/:id/invites', {
      params: { id },
      body,
      failure: 'quiet',
      fallback: 'Failed to create invite',
    })
  ).invite;

export const revokeOrgInvite = (id: string, code: string) =>
  callWorkspaces('DELETE /orgs/:id/invites/:code', {
    params: { id, code },
    failure: 'quiet',
    fallback: 'Failed to revoke invite',
  });

export const sendOrgInviteEmails = (id: string, body: { emails: string[]; role: OrgInvite['role'] }) =>
  callWorkspaces('POST /orgs/:id/invites/email', {
    params: { id },
    body,
    failure: 'quiet',
    fallback: 'Failed to send invites',
  });
