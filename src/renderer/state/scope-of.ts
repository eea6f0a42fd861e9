import { isPersonalWorkspace } from '../../common/workspaces';
import type { WorkspaceScope } from '../api/workspace-scope';

/** The scope that a workspace id names: every name of the personal workspace is "personal". */
export const scopeOf = (orgId: string | null | undefined): WorkspaceScope =>
  isPersonalWorkspace(orgId) ? 'personal' : orgId!;
