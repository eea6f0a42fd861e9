import { ChevronRight } from 'lucide-react';
import type { AutomationAction, EventNotificationRule } from '../../../../common/automations';
import { Badge } from '../../../kit/badge';
import { Chip } from '../../../kit/chip';
import { Switch } from '../../../kit/switch';
import { counted } from '../../../lib/counted';
import { ActionIcon } from '../../../widgets/automations/actions/actions-fields';
import { EnabledBadge, TriggerFailurePill, TriggerIcon } from '../../../widgets/automations/automation-badges';
import { triggerTitle } from '../../../widgets/automations/automation-labels';
import { TimeAgo } from '../../../widgets/automations/time-ago';

const AUDIENCES = { owner: 'just you', room_members: 'the room', org_admins: 'workspace admins', everyone: 'everyone' };

function actionLabel(action: AutomationAction, roomNames: ReadonlyMap<string, string>): string {
  if (action.type !== 'notify') return `Post in ${roomNames.get(action.roomId) ?? "a room's Space"}`;
  const { recipients, memberIds } = action;
  return `Notify ${recipients === 'selected' ? counted(memberIds.length, 'person', 'people') : AUDIENCES[recipients]}`;
}

interface Props {
  rule: EventNotificationRule;
  roomNames: ReadonlyMap<string, string>;
  canManage: boolean;
  onEdit: () => void;
  onToggle: () => void;
}

export function RuleRow({ rule: { automation, triggers }, roomNames, canManage, onEdit, onToggle }: Props) {
  const { name, enabled, actions, lastRunAt } = automation;
  const [trigger] = triggers;
  return (
    <div className="relative flex items-center gap-3 px-4 py-2.5 transition-colors duration-(--time-hover) hover:bg-control/50">
      <button type="button" onClick={onEdit} className="min-w-0 flex-1 text-left before:absolute before:inset-0">
        <span className="flex items-center gap-2">
          <EnabledBadge enabled={enabled} />
          <span className="truncate font-medium text-ink">{name}</span>
          <Badge>Notification</Badge>
          {trigger?.failure && <TriggerFailurePill trigger={trigger} />}
        </span>
        <span className="mt-1 flex flex-wrap items-center gap-1.5 text-sm text-muted">
          {trigger && <TriggerIcon kind={trigger.kind} />}
          <span className="mr-1 truncate">{trigger ? triggerTitle(trigger) : 'Manual'}</span>
          {actions.map((action, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: actions have no id
            <Chip key={index} className="max-w-full">
              <ActionIcon action={action} size={12} />
              <span className="truncate">{actionLabel(action, roomNames)}</span>
            </Chip>
          ))}
        </span>
      </button>
      <span className="relative shrink-0 text-xs text-faint">
        {lastRunAt ? <TimeAgo prefix="Last fired " time={lastRunAt} /> : 'Never fired'}
      </span>
      {canManage && <Switch label={`Enable ${name}`} checked={enabled} onChange={onToggle} />}
      <ChevronRight size={14} strokeWidth={2} className="shrink-0 text-faint" />
    </div>
  );
}
