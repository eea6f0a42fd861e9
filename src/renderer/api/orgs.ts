import type { WorkspacePatch, workspaceEndpoints } from '../../common/api/workspaces';
import type { Org } from '../../common/workspaces';
import { client, quiet } from './client';
import { notifyOrgsChanged } from './workspace-scope';

const call = client<typeof workspaceEndpoints>();

/** For a request that changes the person's workspaces or one of their records: the window's lists load again. */
async function changed(request: Promise<{ org: Org }>): Promise<Org> {
  const { org } = await request;
  notifyOrgsChanged();
  return org;
}

export const fetchOrgs = async () =>
  (await call('GET /orgs', { failure: 'fixed', fallback: 'Failed to fetch organizations' })).orgs ?? [];

export const fetchJoinableOrgs = async () =>
  (await call('GET /orgs/joinable', { failure: 'fixed', fallback: 'Failed to fetch joinable organizations' })).orgs ??
  [];

export const fetchOrg = async (id: string) =>
  (await call('GET /orgs/:id', { params: { id }, ...quiet('Organization not found') })).org;

export const createOrg = (body: { name: string }) =>
  changed(call('POST /orgs', { once: true, body, ...quiet('Failed to create organization') }));

export const updateOrg = (id: string, body: WorkspacePatch) =>
  changed(call('PATCH /orgs/:id', { params: { id }, body, ...quiet('Failed to update organization') }));

export const uploadOrgAvatar = (id: string, dataUrl: string) =>
  changed(
    call('PUT /orgs/:id/avatar', {
      params: { id },
      body: { dataUrl },
      ...quiet("Couldn't update the workspace picture"),
    }),
  );

export const removeOrgAvatar = (id: string) =>
  changed(call('DELETE /orgs/:id/avatar', { params: { id }, ...quiet("Couldn't remove the workspace picture") }));

export const joinOrgByDomain = (id: string) =>
  changed(call('POST /orgs/:id/join-by-domain', { params: { id }, ...quiet('Failed to join organization') }));

export const transferOrgOwnership = (id: string, userId: string) =>
  changed(
    call('POST /orgs/:id/transfer', { params: { id }, body: { userId }, ...quiet('Failed to transfer ownership') }),
  );

export const joinOrgViaInvite = (code: string) =>
  changed(call('POST /orgs/invites/:code/join', { params: { code }, ...quiet('Failed to join organization') }));

/** `confirm` is the workspace's name as the person typed it. */
export async function deleteOrg(id: string, confirm: string): Promise<void> {
  await call('DELETE /orgs/:id', { params: { id }, body: { confirm }, ...quiet('Failed to delete team') });
  notifyOrgsChanged();
}

export const fetchOrgMembers = async (id: string) =>
  (
    await call('GET /orgs/:id/members', {
      params: { id },
      revalidate: true,
      failure: 'fixed',
      fallback: 'Failed to fetch members',
    })
  ).members ?? [];

export const updateOrgMemberRole = (id: string, userId: string, role: 'admin' | 'member') =>
  call('PATCH /orgs/:id/members/:userId', {
    params: { id, userId },
    body: { role },
    ...quiet('Failed to update member'),
  });

export async function removeOrgMember(id: string, userId: string): Promise<void> {
  await call('DELETE /orgs/:id/members/:userId', { params: { id, userId }, ...quiet('Failed to remove member') });
  notifyOrgsChanged();
}
