import type { OrgInvite } from '../../../../common/workspaces';
import { Select } from '../../../kit/select';

/** The roles that can be given; ownership is transferred instead. */
export type GivenRole = OrgInvite['role'];

interface Props {
  label: string;
  value: GivenRole;
  disabled?: boolean;
  onChange: (role: GivenRole) => void;
}

export function RoleSelect({ label, onChange, ...rest }: Props) {
  return (
    <Select
      aria-label={label}
      boxClassName="w-26 shrink-0"
      onChange={(event) => onChange(event.target.value as GivenRole)}
      {...rest}
    >
      <option value="member">Member</option>
      <option value="admin">Admin</option>
    </Select>
  );
}
