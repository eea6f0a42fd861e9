import type { OrgInvite } from '../../../../common/workspaces';
import { Choice, type ChoiceProps } from '../../../kit/choice';

/** The roles that can be given; ownership is transferred instead. */
export type GivenRole = OrgInvite['role'];

const ROLES: [GivenRole, string][] = [
  ['member', 'Member'],
  ['admin', 'Admin'],
];

export const RoleSelect = ({ label, ...rest }: Omit<ChoiceProps<GivenRole>, 'options'> & { label: string }) => (
  <Choice aria-label={label} boxClassName="w-26 shrink-0" options={ROLES} {...rest} />
);
