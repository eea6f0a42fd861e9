import type { Org } from '../../common/workspaces';
import type { WorkspaceScope } from '../api/workspace-scope';

/** Whose sessions a scope lists. */
export const roomsOrgId = (scope: WorkspaceScope, orgs: Org[]): string =>
  scope === 'personal' ? (orgs.find((org) => org.isPersonal)?.id ?? 'personal') : scope;
