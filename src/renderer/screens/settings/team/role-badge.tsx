import { Badge } from '../../../kit/badge';
import { orgRoleLabel } from '../../../state/workspace-roles';

export function RoleBadge({ role }: { role: string }) {
  const tone = role === 'owner' ? 'accent' : role === 'admin' ? 'success' : 'neutral';
  return (
    <Badge tone={tone} className="border border-current/25">
      {orgRoleLabel(role)}
    </Badge>
  );
}
