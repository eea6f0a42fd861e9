import {
  Activity,
  Box,
  Building2,
  CircleDot,
  Cloud,
  Eye,
  ListTodo,
  type LucideIcon,
  MessagesSquare,
  Network,
  Plug,
  Server,
  Timer,
  Users,
  Wallet,
  Webhook,
  Zap,
} from 'lucide-react';
import { useState } from 'react';
import type { Entitlements } from '../../../../common/api/keys';
import { creditWorkspaceWallet, fetchEntitlements } from '../../../api/keys';
import { Button } from '../../../kit/button';
import { Form } from '../../../kit/form';
import { Input } from '../../../kit/input';
import { Progress } from '../../../kit/progress';
import { SettingsBlock, SettingsCard } from '../../../kit/settings/settings-card';
import { StatusLine } from '../../../kit/settings/status-line';
import { StatusPill } from '../../../kit/settings/status-pill';
import { readMoney } from '../../../lib/money';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { CardLoading } from '../card-loading';
import { dollars, type Limit, limitsSentence, meterFill, planLabel } from './usage-labels';
import { UsageTile } from './usage-tile';

/** What the workspace uses, against the limits that the server reports. */
export function PlanUsageCard({ orgId }: { orgId?: string }) {
  const entitlements = useResource(orgId ?? 'personal', fetchEntitlements);
  const { data } = entitlements;
  const label = planLabel(data?.plan);
  return (
    <SettingsCard
      title={`${label} plan`}
      description="Limits for this workspace. Drivers pay; viewers are free. Hosted sandbox minutes reset each month."
      action={data && <StatusPill tone="accent">{label}</StatusPill>}
    >
      {(!data || entitlements.error) && <CardLoading resource={entitlements} height="h-140" />}
      {data?.limits && data.usage && <Meters orgId={orgId} entitlements={data} onCredited={entitlements.reload} />}
    </SettingsCard>
  );
}

interface CreditProps {
  orgId?: string;
  onCredited: () => void;
}

function Meters({ entitlements, ...credit }: CreditProps & { entitlements: Entitlements }) {
  const { usage, limits, canCreditWallet } = entitlements;
  return (
    <SettingsBlock>
      <div className="grid grid-cols-2 gap-2 @xl:grid-cols-3">
        <Meter icon={Users} label="Drivers" used={usage.drivers} limit={limits.maxDrivers} />
        <Meter icon={Eye} label="Viewers" used={usage.viewers} limit={limits.maxViewers} />
        <Meter icon={Cloud} label="Concurrent cloud rooms" used={usage.activeRooms} limit={limits.maxConcurrentRooms} />
        <Meter icon={CircleDot} label="Issue runs today" used={usage.issueRunsToday} limit={limits.issuesPerDay} />
        <Meter icon={Network} label="Swarms this week" used={usage.swarmsThisWeek} limit={limits.swarmsPerWeek} />
        <Meter
          icon={Timer}
          label="Hosted sandbox minutes"
          used={usage.sandboxMinutesUsed}
          limit={usage.sandboxMinutesIncluded}
        />
        <UsageTile icon={Wallet} label="Nuvra wallet" value={dollars(usage.walletBalanceCents)}>
          <span className="text-xs text-muted tabular-nums">
            Spent this month {dollars(usage.walletSpentMonthCents)}
          </span>
          {canCreditWallet && <CreditForm {...credit} />}
        </UsageTile>
        <Meter icon={Plug} label="Integrations" used={usage.integrations} limit={limits.maxIntegrations} />
        <Meter icon={ListTodo} label="Issues in flight" used={usage.queuedIssues} limit={limits.maxQueuedIssues} />
        <Meter
          icon={Box}
          label="Concurrent sandboxes"
          used={usage.concurrentSandboxes}
          limit={limits.maxConcurrentSandboxes}
        />
        <Meter icon={Zap} label="Automations" used={usage.automations} />
        <Meter icon={Webhook} label="Triggers" used={usage.triggers} />
        <Meter icon={Activity} label="Automation runs (24h)" used={usage.automationRunsLastDay} />
        <Meter
          icon={MessagesSquare}
          label="Ask Nuvra today (you)"
          used={usage.askQuestionsToday}
          limit={usage.askQuestionsDailyCap}
        />
        <Meter icon={Building2} label="Workspaces you own" used={usage.ownedWorkspaces} limit={limits.maxWorkspaces} />
      </div>
      <p className="flex gap-2 text-sm text-muted">
        <Server size={14} className="mt-0.5 shrink-0" />
        {limitsSentence(entitlements)}
      </p>
    </SettingsBlock>
  );
}

function Meter({ icon, label, used = 0, limit }: { icon: LucideIcon; label: string; used?: number; limit?: Limit }) {
  const { percent, tone } = meterFill(used, limit);
  const value = (
    <>
      {used} <span className="text-base font-normal text-muted">/ {typeof limit === 'number' ? limit : '∞'}</span>
    </>
  );
  return (
    <UsageTile icon={icon} label={label} value={value}>
      <Progress label={label} value={percent / 100} tone={tone} className="mt-auto" />
    </UsageTile>
  );
}

function CreditForm({ orgId, onCredited }: CreditProps) {
  const [text, setText] = useState('');
  const { run, pending, error } = useAction(orgId, 'Couldn’t add credit');
  const amount = readMoney(text);
  const canAdd = amount > 0;
  const credit = () => {
    if (!orgId || !canAdd) return;
    void run(
      () => creditWorkspaceWallet(orgId, amount),
      () => {
        // Before the reload, which may fail: a second press must not pay again.
        setText('');
        onCredited();
      },
    );
  };
  return (
    <Form onSubmit={credit} className="flex flex-col gap-1">
      <div className="flex gap-1.5">
        <Input
          aria-label="Credit in dollars"
          inputMode="decimal"
          placeholder="Add USD"
          className="h-7"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button type="submit" size="sm" disabled={pending || !canAdd}>
          Add
        </Button>
      </div>
      <StatusLine error={error} />
    </Form>
  );
}
