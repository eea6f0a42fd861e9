import { lookUp } from '../lib/look-up';

const ROLES: Record<string, { label: string; description: string }> = {
  owner: { label: 'Owner', description: 'Full control — transfer ownership and delete the team' },
  admin: { label: 'Admin', description: 'Manage keys, invites, and member roles' },
};
const MEMBER = { label: 'Member', description: 'Create and join team sessions' };

type Role = string | null | undefined;

const roleOf = (role: Role) => lookUp(ROLES, role ?? '') ?? MEMBER;

export const canManageOrg = (role: Role): boolean => role === 'owner' || role === 'admin';
export const orgRoleLabel = (role: Role): string => roleOf(role).label;
export const orgRoleDescription = (role: Role): string => roleOf(role).description;
