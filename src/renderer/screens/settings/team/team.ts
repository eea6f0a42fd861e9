import type { Org, OrgMember } from '../../../../common/workspaces';
import type { Actions } from '../../../lib/use-action';

/** What the cards of a team's two tabs are given. */
export interface Team {
  org: Org;
  members: OrgMember[];
  /** The signed-in person. */
  userId: string;
  canManage: boolean;
  /** Shared, so that no change of the workspace overlaps another. */
  action: Actions<'profile' | 'transfer' | 'delete' | 'members' | 'invites'>;
  /** Takes the workspace as a change has answered it. */
  setOrg: (org: Org) => void;
  /** Loads the workspace and its members again. */
  reload: () => Promise<void>;
}

export const memberName = ({ name, email }: OrgMember): string => name || email;
