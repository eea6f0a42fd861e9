import { Bell, Plus } from 'lucide-react';
import { useState } from 'react';
import type { EventNotificationRule } from '../../../../common/automations';
import { fetchEventNotificationRules, updateAutomation } from '../../../api/automations';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { EmptyHint } from '../../../kit/empty-hint';
import { LoadError } from '../../../kit/load-error';
import { Panel } from '../../../kit/panel';
import { SectionHeader } from '../../../kit/section-header';
import { Skeleton } from '../../../kit/skeleton';
import { useResource } from '../../../lib/resource';
import { useActions } from '../../../lib/use-action';
import { GroupHeading } from '../../../widgets/automations/group-heading';
import { useRunTargets } from '../../../widgets/automations/use-run-targets';
import { LeftForWorkspaces } from '../../../widgets/drafts/left-in-list';
import { EventNotificationRuleForm } from './rule-form';
import { RuleRow } from './rule-row';

const GROUPS = [
  ['Active', true],
  ['Paused', false],
] as const;

/** The workspace's rules that tell people of an event without running an agent. */
export function EventNotificationsPanel({ orgId, canManage }: { orgId: string; canManage: boolean }) {
  const rules = useResource(orgId, fetchEventNotificationRules);
  const rooms = useRunTargets(orgId);
  const [editor, setEditor] = useState<{ rule?: EventNotificationRule } | null>(null);
  const { run, error } = useActions();
  const roomNames = new Map(rooms.data?.map(({ id, name }) => [id, name]));

  const toggle = ({ automation: { id, enabled } }: EventNotificationRule) =>
    run(id, 'Failed to update rule', () => updateAutomation(id, { enabled: !enabled }).then(rules.reload));
  const edit = (rule: EventNotificationRule) => {
    setEditor({ rule });
    // Another admin may have changed it since the list was loaded.
    void rules.reload();
  };
  // A save may end after its editor was closed and another one opened.
  const close = () => setEditor((held) => (held === editor ? null : held));

  return (
    <div>
      <SectionHeader
        icon={Bell}
        title="Event notifications"
        description="When an integration event or schedule fires, notify people in-app or on Slack, and post a Ardix message in a room's Space. No agent runs."
        actions={
          canManage && (
            <Button variant="primary" icon={Plus} onClick={() => setEditor({})}>
              New rule
            </Button>
          )
        }
      />
      <LeftForWorkspaces kind="rule" />
      <div className="flex flex-col gap-4">
        {rules.error && <LoadError message={rules.error} onRetry={rules.reload} />}
        {error && <Banner tone="danger">{error}</Banner>}
        {rules.loading && [1, 2, 3].map((row) => <Skeleton key={row} className="h-14" />)}
        {rules.data?.length === 0 && (
          <EmptyHint icon={Bell} title="No event notifications yet">
            Create a rule to get a notification when a Sentry issue, GitHub pull request, or scheduled check fires.
            These rules don't run an agent.
          </EmptyHint>
        )}
        {GROUPS.map(([label, enabled]) => {
          const listed = rules.data?.filter(({ automation }) => automation.enabled === enabled) ?? [];
          if (listed.length === 0) return null;
          return (
            <div key={label}>
              <GroupHeading label={label} count={listed.length} />
              <Panel className="divide-y divide-line overflow-hidden">
                {listed.map((rule) => (
                  <RuleRow
                    key={rule.automation.id}
                    rule={rule}
                    roomNames={roomNames}
                    canManage={canManage}
                    onEdit={() => edit(rule)}
                    onToggle={() => toggle(rule)}
                  />
                ))}
              </Panel>
            </div>
          );
        })}
        <p className="text-sm text-muted">
          These rules only send notifications. To run an agent and notify people, add notification actions to an
          automation instead.
        </p>
      </div>
      {editor && (
        <EventNotificationRuleForm
          orgId={orgId}
          rule={rules.data?.find(({ automation }) => automation.id === editor.rule?.automation.id) ?? editor.rule}
          rooms={rooms}
          onClose={close}
          onChanged={rules.reload}
        />
      )}
    </div>
  );
}
