import { ChevronDown, CircleDashed, FolderGit2, Timer, TriangleAlert, Zap } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { MenuItem } from '../../../kit/menu-item';
import { Popover } from '../../../kit/popover';
import { cn } from '../../../lib/cn';
import { Link } from '../../../navigation/router';
import { settingsHref } from '../../../navigation/settings-href';
import { RepoSearch } from '../../../room/setup/github-repo-list';
import { areManyRepos, asRepoChoices, listedUrl } from '../../../room/setup/repo-choices';
import { ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { AgentBackendPicker } from '../../../widgets/machines/agent-backend-picker';
import { cloudBackendLogo, cloudBackendName } from '../../../widgets/machines/agent-backends';
import { runTargetLabel } from '../../../widgets/machines/run-target';
import { RunTargetPicker } from '../../../widgets/machines/run-target-picker';
import { PRIORITY_LABEL } from '../frame/issue-labels';
import { PriorityBars } from '../frame/issue-marks';
import type { PickupMode } from './issue-draft';
import type { IssueChoices } from './use-issue-choices';

const MODES = {
  todo: { icon: Timer, label: 'Todo', entry: 'Todo · queue after delay' },
  draft: { icon: CircleDashed, label: 'Draft', entry: 'Draft · do not queue' },
  now: { icon: Zap, label: 'Run now', entry: 'Run now' },
};
const PRIORITIES = ['low', 'medium', 'high', 'urgent'] as const;

/** The row of chips under a new issue's text. */
export function IssueChips({ orgId, choices }: { orgId?: string; choices: IssueChoices }) {
  const { mode, priority, pick } = choices;
  const { icon: ModeIcon, label } = MODES[mode];
  return (
    // Else the agent's name would push the repository aside once it is known.
    <div data-whole className="flex flex-wrap gap-1.5">
      <Popover label="Pickup" trigger={<Chip mark={<ModeIcon size={14} />}>{label}</Chip>}>
        {(Object.keys(MODES) as PickupMode[]).map((each) => (
          <MenuItem key={each} checked={each === mode} onSelect={() => pick({ mode: each })}>
            {MODES[each].entry}
          </MenuItem>
        ))}
      </Popover>
      <Popover
        label="Priority"
        trigger={
          <Chip mark={<PriorityBars priority={priority} />}>
            {priority === 'medium' ? 'Priority' : PRIORITY_LABEL[priority]}
          </Chip>
        }
      >
        {PRIORITIES.map((each) => (
          <MenuItem key={each} checked={each === priority} onSelect={() => pick({ priority: each })}>
            {PRIORITY_LABEL[each]}
          </MenuItem>
        ))}
      </Popover>
      <IssueAgentChip choices={choices} />
      <RepoChip orgId={orgId} choices={choices} />
    </div>
  );
}

function Chip({ mark, warns, children, ...button }: ComponentProps<'button'> & { mark: ReactNode; warns?: boolean }) {
  return (
    <button
      type="button"
      {...button}
      className={cn(
        'inline-flex h-7 max-w-72 items-center gap-1.5 rounded-md border px-2 text-sm transition-colors duration-(--time-hover)',
        warns
          ? 'border-warning-line bg-warning-soft text-warning-text'
          : 'border-line bg-surface text-secondary enabled:hover:bg-control enabled:hover:text-ink',
      )}
    >
      <span aria-hidden className="flex shrink-0">
        {mark}
      </span>
      <span className="truncate">{children}</span>
      {warns && <TriangleAlert size={12} className="shrink-0" />}
      <ChevronDown size={12} className="shrink-0 opacity-70" />
    </button>
  );
}

function IssueAgentChip({ choices }: { choices: IssueChoices }) {
  const { agent, options, machineId, machines, unready, blockedBy, pick } = choices;
  if (!agent) {
    return (
      <Chip disabled aria-busy mark={<span className="size-1.5 animate-live rounded-full bg-line-strong" />}>
        Agent
      </Chip>
    );
  }
  const { backend, modelId } = agent;
  const model = options?.find((option) => option.backend === backend)?.models.find(({ id }) => id === modelId);
  const label = [
    cloudBackendName(backend),
    modelId !== 'auto' && (model?.displayName ?? modelId),
    machineId && `on ${runTargetLabel(machineId, machines)}`,
  ];
  return (
    <Popover
      role="dialog"
      label="Agent"
      className="@container w-96 gap-3 p-3 *:shrink-0"
      trigger={
        <Chip warns={Boolean(blockedBy || unready)} mark={<ModelProviderLogo provider={cloudBackendLogo(backend)} />}>
          {label.filter(Boolean).join(' · ')}
        </Chip>
      }
    >
      <AgentBackendPicker
        label="Who works on it"
        options={options}
        value={agent}
        onMachine={machineId !== null}
        machine={machines?.find(({ id }) => id === machineId)}
        onChange={(agent) => pick({ agent })}
      />
      <RunTargetPicker
        machines={machines}
        backend={backend}
        value={machineId}
        onChange={(machineId) => pick({ machineId })}
      />
    </Popover>
  );
}

function RepoChip({ orgId, choices }: { orgId?: string; choices: IssueChoices }) {
  const { repos, repo, pick } = choices;
  const isLong = areManyRepos(repos.data);
  return (
    <Popover
      label="Repository"
      role={isLong ? 'dialog' : 'menu'}
      className={isLong ? 'w-90 overflow-hidden p-0' : 'max-w-90'}
      trigger={<Chip mark={<FolderGit2 size={14} />}>{repo?.fullName ?? 'Repository'}</Chip>}
    >
      {isLong ? (
        <RepoSearch
          repos={asRepoChoices(repos.data!)}
          selectedUrl={repo?.url ?? ''}
          onSelect={(choice) => pick({ repoUrl: listedUrl(repos.data!, choice) })}
        />
      ) : (
        <RepoMenu orgId={orgId} choices={choices} />
      )}
    </Popover>
  );
}

function RepoMenu({ orgId, choices: { github, repos, repo, pick } }: { orgId?: string; choices: IssueChoices }) {
  const note = (text: ReactNode) => <p className="px-2 py-1.5 text-sm text-muted">{text}</p>;
  if (github?.connected === false) {
    return note(
      <>
        Connect GitHub in workspace settings to list repos.{' '}
        <Link href={settingsHref(orgId, 'github')} className="text-accent-text hover:underline">
          Open settings
        </Link>
      </>,
    );
  }
  if (repos.loading) return note('Loading repositories…');
  if (!repos.data?.length) return note(repos.error || 'No repositories found');
  return repos.data.map((each) => (
    <MenuItem key={each.url} checked={each === repo} onSelect={() => pick({ repoUrl: each.url })}>
      {each.fullName ?? each.url}
      {each.private && <span className="text-faint"> · private</span>}
    </MenuItem>
  ));
}
