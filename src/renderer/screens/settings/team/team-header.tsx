import { removeOrgAvatar, uploadOrgAvatar } from '../../../api/orgs';
import { UserAvatar } from '../../../kit/user-avatar';
import { WorkspaceMark } from '../../../kit/workspace-mark';
import { counted } from '../../../lib/counted';
import { PicturePanel } from '../../../widgets/account/picture-panel';
import { RoleBadge } from './role-badge';
import { memberName, type Team } from './team';

const RADIUS = 14;
const MAX_FACES = 5;

export function TeamHeader({ org, members, canManage, setOrg }: Team) {
  return (
    <PicturePanel
      noun="picture"
      subject="the workspace picture"
      storedUrl={org.avatarUrl}
      draw={(url) => <WorkspaceMark seed={org.id} label={org.name} avatarUrl={url} size={56} radius={RADIUS} />}
      radius={RADIUS}
      canChange={canManage}
      upload={async (dataUrl) => {
        setOrg(await uploadOrgAvatar(org.id, dataUrl));
        return 'Workspace picture updated';
      }}
      remove={async () => {
        setOrg(await removeOrgAvatar(org.id));
        return 'Workspace picture removed';
      }}
      badge={<RoleBadge role={org.role} />}
    >
      <div className="truncate text-lg font-medium text-ink">{org.name}</div>
      <div className="mt-1 flex items-center gap-2 text-sm text-muted">
        <span className="flex -space-x-1.5">
          {members.slice(0, MAX_FACES).map((member) => (
            <UserAvatar
              key={member.userId}
              name={memberName(member)}
              seed={member.userId}
              avatarUrl={member.avatarUrl}
              size={20}
              className="ring-2 ring-surface"
            />
          ))}
        </span>
        {counted(members.length, 'member')}
      </div>
    </PicturePanel>
  );
}
