import type { Org, OrgMember } from '../../common/workspaces';
import { type ApiRequest, apiJson, apiSend, segment } from './request';
import { notifyOrgsChanged } from './workspace-scope';

const orgPath = (orgId: string) => `/orgs/${segment(orgId)}`;
const memberPath = (orgId: string, userId: string) => `${orgPath(orgId)}/members/${segment(userId)}`;

/** A call that changes the person's workspaces or one of their records: the window's lists load again. */
async function changeOrg(path: string, request: ApiRequest): Promise<Org> {
  const { org } = await apiJson<{ org: Org }>(path, { failure: 'quiet', ...request });
  notifyOrgsChanged();
  return org;
}

export const fetchOrgs = async () =>
  (await apiJson<{ orgs?: Org[] }>('/orgs', { failure: 'fixed', fallback: 'Failed to fetch organizations' })).orgs ??
  [];

export const fetchJoinableOrgs = async () =>
  (
    await apiJson<{ orgs?: Org[] }>('/orgs/joinable', {
      failure: 'fixed',
      fallback: 'Failed to fetch joinable organizations',
    })
  ).orgs ?? [];

export const fetchOrg = async (orgId: string) =>
  (await apiJson<{ org: Org }>(orgPath(orgId), { failure: 'quiet', fallback: 'Organization not found' })).org;

export const createOrg = (data: { name: string }) =>
  changeOrg('/orgs', { method: 'POST', body: data, fallback: 'Failed to create organization' });

export const updateOrg = (orgId: string, data: { name: string; allowedDomains: string[] }) =>
  changeOrg(orgPath(orgId), { method: 'PATCH', body: data, fallback: 'Failed to update organization' });

export const uploadOrgAvatar = (orgId: string, dataUrl: string) =>
  changeOrg(`${orgPath(orgId)}/avatar`, {
    method: 'PUT',
    body: { dataUrl },
    fallback: "Couldn't update the workspace picture",
  });

export const removeOrgAvatar = (orgId: string) =>
  changeOrg(`${orgPath(orgId)}/avatar`, { method: 'DELETE', fallback: "Couldn't remove the workspace picture" });

export const joinOrgByDomain = (orgId: string) =>
  changeOrg(`${orgPath(orgId)}/join-by-domain`, { method: 'POST', fallback: 'Failed to join organization' });

export const transferOrgOwnership = (orgId: string, userId: string) =>
  changeOrg(`${orgPath(orgId)}/transfer`, {
    method: 'POST',
    body: { userId },
    fallback: 'Failed to transfer ownership',
  });

export const joinOrgViaInvite = (code: string) =>
  changeOrg(`/orgs/invites/${segment(code)}/join`, { method: 'POST', fallback: 'Failed to join organization' });

/** `confirm` is the workspace's name as the person typed it. */
export async function deleteOrg(orgId: string, confirm: string): Promise<void> {
  await apiSend(orgPath(orgId), {
    method: 'DELETE',
    body: { confirm },
    failure: 'quiet',
    fallback: 'Failed to delete team',
  });
  notifyOrgsChanged();
}

export const fetchOrgMembers = async (orgId: string) =>
  (
    await apiJson<{ members?: OrgMember[] }>(`${orgPath(orgId)}/members`, {
      failure: 'fixed',
      fallback: 'Failed to fetch members',
    })
  ).members ?? [];

export const updateOrgMemberRole = (orgId: string, userId: string, role: 'admin' | 'member') =>
  apiSend(memberPath(orgId, userId), {
    method: 'PATCH',
    body: { role },
    failure: 'quiet',
    fallback: 'Failed to update member',
  });

export async function removeOrgMember(orgId: string, userId: string): Promise<void> {
  await apiSend(memberPath(orgId, userId), { method: 'DELETE', failure: 'quiet', fallback: 'Failed to remove member' });
  notifyOrgsChanged();
}
