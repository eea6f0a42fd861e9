import { ChevronDown, GitBranch } from 'lucide-react';
import { isFailure } from '../../../../common/failure-codes';
import { repoLabel } from '../../../../common/github-repo';
import { MAX_SWARM_RUNNING, MAX_SWARM_WORKERS } from '../../../../common/swarms';
import { MOD_KEY } from '../../../api/platform';
import { createSwarm } from '../../../api/swarms';
import { Banner } from '../../../kit/banner';
import { Button } from '../../../kit/button';
import { Checkbox } from '../../../kit/checkbox';
import { ChoiceField } from '../../../kit/choice';
import { Dialog } from '../../../kit/dialog';
import { Field } from '../../../kit/field';
import { Input } from '../../../kit/input';
import { MenuItem } from '../../../kit/menu-item';
import { Popover } from '../../../kit/popover';
import { Textarea } from '../../../kit/textarea';
import { moneyText } from '../../../lib/money';
import { onSubmitKey } from '../../../lib/submit-key';
import { useAction } from '../../../lib/use-action';
import { RepoSearch } from '../../../room/setup/github-repo-list';
import { areManyRepos, asRepoChoices, listedUrl, type RepoChoice } from '../../../room/setup/repo-choices';
import { DraftNote } from '../../../widgets/drafts/draft-note';
import { AgentBackendPicker } from '../../../widgets/machines/agent-backend-picker';
import { RunTargetPicker } from '../../../widgets/machines/run-target-picker';
import { ComposeTitle } from '../../../widgets/page/compose-title';
import { Stepper } from './stepper';
import { type SwarmForm, useSwarmForm } from './use-swarm-form';

/** In hours. */
const DEADLINES: [number, string][] = [
  [6, '6 hours'],
  [12, '12 hours'],
  [24, '1 day'],
  [72, '3 days'],
  [168, '1 week'],
];

const EXAMPLES = [
  'Find a new method to host LLMs that beats a vLLM-like engine on cost per token. Survey KV-cache, batching, speculative decoding, and disaggregated serving; rank the ideas and design a prototype.',
  "Research how to cut our API's p99 latency in half. Compare caching, connection pooling, and async I/O approaches with evidence, then propose the top change.",
];

const RESEARCH_ONLY = 'Research only (no repository)';
const NO_REPOSITORY: RepoChoice = { url: '', fullName: RESEARCH_ONLY, private: null, defaultBranch: '', sources: [] };

interface Props {
  orgId?: string;
  workspaceName: string;
  onClose: () => void;
  /** Called also when the dialog was closed meanwhile: the swarm is spending money by then. */
  onCreated: (swarmId: string) => void;
}

export function SwarmComposeModal({ orgId, workspaceName, onClose, onCreated }: Props) {
  const form = useSwarmForm(orgId);
  const { input, set, startNow, draft } = form;
  const { run, pending, error } = useAction(null, 'Failed to create swarm');
  const submit = () => {
    if (!input) return;
    void run(async () => {
      const { id } = (await createSwarm(input)).swarm;
      draft.saved(draft.value);
      onCreated(id);
    });
  };

  return (
    // Events bubble out of the dialog's portal, from its footer too.
    <div className="contents" onKeyDownCapture={onSubmitKey(submit)}>
      <Dialog
        open
        onClose={onClose}
        label="New swarm"
        backdropLabel="Close new swarm"
        className="top-[5vh] max-h-[90vh] w-[min(720px,calc(100vw-32px))]"
        title={<ComposeTitle workspaceName={workspaceName}>New swarm</ComposeTitle>}
        footer={
          <>
            {error && (
              <Banner tone="danger" className="mt-3 w-full">
                {error}
              </Banner>
            )}
            <div className="flex w-full items-center gap-3 pt-3">
              {/* biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is inside */}
              <label className="mr-auto flex items-center gap-2 text-ui text-secondary">
                <Checkbox checked={startNow} onChange={(startNow) => set({ startNow })} />
                Start immediately
              </label>
              {form.missing ? (
                <span className="text-sm text-muted">{form.missing}</span>
              ) : (
                <span className="text-xs text-faint max-sm:hidden">{MOD_KEY}↵</span>
              )}
              <Button variant="primary" busy={pending} disabled={!input} onClick={submit}>
                {pending ? 'Creating…' : startNow ? 'Launch swarm' : 'Create draft'}
              </Button>
            </div>
          </>
        }
      >
        <div className="flex flex-col gap-4">
          <DraftNote draft={draft} />
          <MissionFields form={form} />
          <RepositoryField form={form} />
          <LimitFields form={form} />
          <AgentBackendPicker
            label="Default agent"
            options={form.options}
            value={form.agent}
            onMachine={form.machineId !== null}
            machine={form.machines?.find(({ id }) => id === form.machineId)}
            onChange={(agentPick) => set({ agentPick })}
          />
          <RunTargetPicker
            label="Run workers on"
            machines={form.machines}
            backend={form.agent.backend}
            value={form.machineId}
            onChange={(machinePick) => set({ machinePick })}
          />
          <p className="text-sm text-muted">
            Every worker starts on this agent; the orchestrator can put individual workers on another one that's set up.
            Multi-agent research uses roughly 15× the tokens of a single chat — the swarm pauses itself at the budget
            and stops at the deadline.
            {orgId &&
              ' In a team, a swarm uses only the connections and docs that the team shares, since others direct it too.'}
          </p>
        </div>
      </Dialog>
    </div>
  );
}

function MissionFields({ form: { title, goal, set } }: { form: SwarmForm }) {
  return (
    <div className="flex flex-col gap-2">
      <Input
        aria-label="Swarm title"
        placeholder="Swarm title (optional)"
        maxLength={160}
        className="h-9 text-md font-medium"
        value={title}
        onChange={(event) => set({ title: event.target.value })}
      />
      <Textarea
        autoFocus
        rows={7}
        aria-label="Goal"
        placeholder="What should the swarm figure out? Describe the goal, constraints, and what a great answer looks like. The orchestrator plans the work, spins up researchers, critics, and rankers, and keeps going until the finish gates pass or the budget runs out."
        className="text-base"
        value={goal}
        onChange={(event) => set({ goal: event.target.value })}
      />
      {goal === '' && (
        <div className="flex flex-wrap gap-1.5">
          {EXAMPLES.map((example) => (
            <Button
              key={example}
              size="sm"
              className="font-normal text-secondary"
              onClick={() => set({ goal: example })}
            >
              {example.slice(0, 72)}…
            </Button>
          ))}
        </div>
      )}
    </div>
  );
}

function RepositoryField({ form: { repos, repo, repoUrl, set } }: { form: SwarmForm }) {
  const isLong = areManyRepos(repos.data);
  const trigger = (
    <Button icon={GitBranch} className="max-w-72">
      <span className="truncate">{repo?.fullName ?? (repoLabel(repoUrl) || RESEARCH_ONLY)}</span>
      <ChevronDown size={14} className="shrink-0 text-muted" />
    </Button>
  );
  const failure = isFailure(repos.failure, 'github_not_connected') ? '' : repos.error;
  return (
    <div className="flex items-center gap-3">
      <Popover
        trigger={trigger}
        label="Repository"
        role={isLong ? 'dialog' : 'menu'}
        className={isLong ? 'w-96 overflow-hidden p-0' : 'max-w-96'}
        onOpenChange={(isOpen) => {
          if (isOpen && repos.error) void repos.reload();
        }}
      >
        {isLong ? (
          <RepoSearch
            repos={[NO_REPOSITORY, ...asRepoChoices(repos.data!)]}
            selectedUrl={repoUrl}
            onSelect={(choice) => set({ repoUrl: listedUrl(repos.data!, choice) })}
          />
        ) : (
          <>
            <MenuItem checked={!repoUrl} onSelect={() => set({ repoUrl: '' })}>
              {RESEARCH_ONLY}
            </MenuItem>
            {repos.data?.map((each) => (
              <MenuItem
                key={each.url}
                checked={each === repo}
                hint={each.private ? 'private' : undefined}
                onSelect={() => set({ repoUrl: each.url })}
              >
                {each.fullName ?? each.url}
              </MenuItem>
            ))}
            {!repos.data?.length && (
              <p className="px-2 py-1.5 text-sm text-muted">
                {repos.loading
                  ? 'Loading repositories…'
                  : failure || 'Connect GitHub in Settings to list repositories.'}
              </p>
            )}
          </>
        )}
      </Popover>
      <p className="text-sm text-muted">
        {repoUrl
          ? 'After research, the swarm can ask you to approve a build phase on this repo.'
          : 'Pick a repo if you want the swarm to prototype code after research.'}
      </p>
    </div>
  );
}

function LimitFields({ form: { budget, deadlineHours, maxWorkers, maxRunning, set } }: { form: SwarmForm }) {
  return (
    <div className="grid grid-cols-2 gap-3 sm:grid-cols-4">
      <Field label="Budget (USD)">
        {(control) => (
          <span className="relative flex items-center">
            <span className="pointer-events-none absolute left-2.5 text-ui text-muted">$</span>
            <Input
              {...control}
              inputMode="decimal"
              className="pl-5.5 tabular-nums"
              value={budget}
              onChange={(event) => set({ budget: moneyText(event.target.value) })}
            />
          </span>
        )}
      </Field>
      <ChoiceField
        label="Keep going for"
        value={deadlineHours}
        options={DEADLINES}
        onChange={(deadlineHours) => set({ deadlineHours })}
      />
      <Stepper
        label="Max workers"
        value={maxWorkers}
        min={1}
        max={MAX_SWARM_WORKERS}
        onChange={(maxWorkers) => set({ maxWorkers })}
      />
      <Stepper
        label="Run in parallel"
        value={maxRunning}
        min={1}
        max={MAX_SWARM_RUNNING}
        onChange={(maxRunning) => set({ maxRunning })}
      />
    </div>
  );
}
