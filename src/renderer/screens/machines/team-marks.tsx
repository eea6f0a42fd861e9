import { Building2 } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Badge } from '../../kit/badge';
import { MachineAvatar } from '../../widgets/machines/machine-avatar';

export const TeamBadge = ({ title }: { title?: string }) => (
  <Badge icon={Building2} title={title}>
    Team
  </Badge>
);

export function TeamAvatar(avatar: ComponentProps<typeof MachineAvatar>) {
  return (
    <span className="relative inline-flex shrink-0">
      <MachineAvatar {...avatar} />
      <span className="absolute -right-1 -bottom-1 flex size-5 items-center justify-center rounded-full border border-line bg-raised text-secondary">
        <Building2 size={11} />
      </span>
    </span>
  );
}
