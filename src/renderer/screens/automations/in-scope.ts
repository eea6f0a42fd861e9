import { query } from '../../api/request';
import type { WorkspaceScope } from '../../api/workspace-scope';

/** The address of a page in that workspace. */
export const inScope = (path: string, scope: WorkspaceScope): string =>
  path + query({ org: scope === 'personal' ? null : scope });
