import { ChevronRight } from 'lucide-react';
import { type FormEvent, useCallback, useEffect, useRef, useState } from 'react';
import { AGENT_BACKENDS, AGENT_TOOLS, isCliBackend, type KeyProvider } from '../../../common/agent-tools';
import type { AgentAuthMode, AgentRuntime } from '../../../common/rooms';
import type { AgentBackendKind } from '../../../common/worker';
import { isPersonalWorkspace } from '../../../common/workspaces';
import { fetchAuthStatus } from '../../api/keys';
import { Button } from '../../kit/button';
import { Checkbox } from '../../kit/checkbox';
import { Field } from '../../kit/field';
import { Input } from '../../kit/input';
import { Segmented } from '../../kit/segmented';
import { Select } from '../../kit/select';
import { cn } from '../../lib/cn';
import { failureText, useResource } from '../../lib/resource';
import { Link } from '../../navigation/router';
import { useDraft } from '../../state/drafts';
import { AgentFace } from '../../widgets/faces/agent-face';
import { cloudBackendName } from '../../widgets/machines/agent-backends';
import { machinesForWorkspace } from '../../widgets/machines/machine-choice';
import { machineToolForBackend, usesTeamKeys } from '../../widgets/machines/machines';
import { useFreshTools, useMachines } from '../../widgets/machines/use-machines';
import { AgentFacePicker } from './agent-face-picker';
import {
  type AgentForm,
  type AgentFormDefaults,
  folderOf,
  KEY_MAKERS,
  newAgentForm,
  signInsOffered,
  withBackend,
  withFolder,
  withName,
  withRepo,
  withRunnableBackend,
  withRuntime,
  withWorkspace,
  workspacesOffered,
} from './agent-form';
import { FormGroup } from './form-group';
import { fieldClass } from './form-look';
import { GithubRepoList } from './github-repo-list';
import { CLEAR_KEY, KeyFields } from './key-fields';
import { keyStatus } from './key-status';
import { LocalFolderField } from './local-folder-field';
import { MachinePicker } from './machine-picker';
import { loadAgentRepoChoices } from './repo-choices';
import { formRefusal, isMachineReady, type Refusal, signInRefusal, submitAgent } from './submit-agent';
import { useScopeWarning } from './use-scope-warning';

interface Props extends AgentFormDefaults {
  roomId: string;
  orgId?: string;
  amHost: boolean;
  /** Called once, with the id of the agent that was added. */
  onCreated: (agentId: string) => void;
  onCancel: () => void;
}

const RUNTIMES = [
  { value: 'local', label: 'Local' },
  { value: 'cloud', label: 'Cloud' },
] as const satisfies { value: AgentRuntime; label: string }[];

const WORKSPACES = { github: 'GitHub repo', folder: 'Folder on machine', none: 'No repository' };

const MODES = [
  { value: 'agent', label: 'Agent' },
  { value: 'plan', label: 'Plan' },
] as const;

function signInLabel(mode: AgentAuthMode, backend: AgentBackendKind, inTeam: boolean): string {
  if (mode === 'cli') return backend === 'cursor' ? 'Cursor local login' : 'Local CLI login';
  if (mode === 'byok') return 'Bring your own key';
  if (AGENT_TOOLS[backend].hasFreeModels) return 'No API key (free models)';
  return inTeam ? 'Team / server key' : 'Server key';
}

/** Adds an agent to a room: who it is, what runs it, where, and on what. */
export function AddAgentForm({
  roomId,
  orgId,
  amHost,
  defaultRuntime,
  defaultRepoUrl = '',
  defaultRepoPath,
  defaultMachineId,
  onCreated,
  onCancel,
}: Props) {
  const [start] = useState(() => newAgentForm({ defaultRuntime, defaultRepoUrl, defaultRepoPath, defaultMachineId }));
  const { value: written, change: keep, discard } = useDraft(`room:${roomId}:new-agent`, start);
  const [form, setForm] = useState(written);
  const [hasOptions] = useState(form.planMode || !form.seedContext);
  // Keys last only as long as the form is open.
  useEffect(() => keep({ ...form, apiKey: '', anthropicApiKey: '', openaiApiKey: '' }), [form, keep]);
  const [refusal, setRefusal] = useState<Refusal | null>(null);
  const [busy, setBusy] = useState(false);
  const [choosingFace, setChoosingFace] = useState(false);
  const showError = useCallback((text: string) => setRefusal(text ? { text } : null), []);

  useFreshTools();
  const { machines: allMachines, error: machinesError } = useMachines();
  const machines = machinesForWorkspace(allMachines ?? [], orgId);
  const machine = machines.find(({ id }) => id === form.machineId) ?? null;
  if (withRunnableBackend(form, machines) !== form) setForm((form) => withRunnableBackend(form, machines));

  const repoChoices = useResource(orgId ?? '', () => loadAgentRepoChoices({ orgId }));
  const authStatus = useResource(orgId ?? '', () => fetchAuthStatus({ orgId }));
  const keys = keyStatus(authStatus.data, amHost);

  const defaultBranch = repoChoices.data?.repos.find(({ url }) => url === defaultRepoUrl)?.defaultBranch;
  useEffect(() => {
    if (!defaultBranch) return;
    // A branch typed meanwhile, or another repository, is the person's own choice.
    setForm((form) =>
      form.repoUrl === defaultRepoUrl && form.startingRef === 'main' ? { ...form, startingRef: defaultBranch } : form,
    );
  }, [defaultBranch, defaultRepoUrl]);

  const { backend, runtime, workspace } = form;
  const isLocal = runtime === 'local';
  const isCli = isCliBackend(backend);
  const onTeamKeys = isLocal && machine !== null && usesTeamKeys(machine);
  const inTeam = !isPersonalWorkspace(orgId);
  const scopeWarning = useScopeWarning(roomId, isLocal ? form.scopePath : '');

  const set = (fields: Partial<AgentForm>) => setForm((form) => ({ ...form, ...fields }));

  // A refusal stays while the form's own checks still give it; one from the server goes with the next change.
  const standing = (formRefusal(form, { machines }) ?? signInRefusal(form, { orgId, keys }))?.text;
  // biome-ignore lint/correctness/useExhaustiveDependencies: any change of the form may have mended it
  useEffect(() => setRefusal((refusal) => (refusal?.text === standing ? refusal : null)), [form, standing]);

  const isOpen = useRef(true);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (busy) return;
    setRefusal(null);
    setBusy(true);
    try {
      // In the cloud, a status that couldn't be loaded would read as if nothing were set up.
      const status = authStatus.data ?? (isLocal ? null : await fetchAuthStatus({ orgId }));
      const place = { roomId, orgId, machines, keys: keyStatus(status, amHost) };
      const outcome = await submitAgent(form, place, () => isOpen.current);
      if (outcome && 'refusal' in outcome) setRefusal(outcome.refusal);
      else if (outcome) {
        discard();
        onCreated(outcome.agentId);
      }
    } catch (error) {
      showError(failureText(error, 'Failed to add agent'));
    }
    setBusy(false);
  };

  const clearKey = async (maker: KeyProvider) => {
    const { clear, cleared } = CLEAR_KEY[maker];
    try {
      await clear();
      set({ [KEY_MAKERS[maker].field]: '' });
      authStatus.update((answer) => answer && { ...answer, ...cleared });
    } catch (error) {
      showError(failureText(error));
    }
  };

  return (
    <form onSubmit={submit} className="mx-auto flex w-full max-w-160 flex-col gap-5">
      <Field label="Name">
        {(control) => (
          <span className="flex items-center gap-2">
            <button
              type="button"
              title="Choose a face"
              aria-label="Choose a face"
              onClick={() => setChoosingFace(true)}
              className="flex shrink-0 rounded-lg"
            >
              <AgentFace face={form.face} size={34} background />
            </button>
            <Input
              {...control}
              autoFocus
              placeholder="e.g. backend"
              value={form.label}
              onChange={({ target }) => setForm((form) => withName(form, target.value))}
              className={fieldClass}
            />
          </span>
        )}
      </Field>

      <Field label="Harness">
        {(control) => (
          <Select
            {...control}
            value={backend}
            onChange={({ target }) =>
              setForm((form) => ({ ...withBackend(form, target.value as AgentBackendKind), backendTouched: true }))
            }
            className={fieldClass}
          >
            {AGENT_BACKENDS.map((backend) => (
              <option key={backend} value={backend}>
                {cloudBackendName(backend)}
              </option>
            ))}
          </Select>
        )}
      </Field>

      <FormGroup label="Where it runs">
        <Segmented
          label="Where it runs"
          className="self-start"
          options={RUNTIMES}
          value={runtime}
          onChange={(runtime) => setForm((form) => withRuntime(form, runtime))}
        />
      </FormGroup>

      {isLocal && (
        <FormGroup label="Machine">
          <MachinePicker
            machines={allMachines}
            error={machinesError}
            backend={backend}
            value={form.machineId}
            onChange={(machineId) => set({ machineId })}
            orgId={orgId}
            preferred={defaultMachineId}
          />
        </FormGroup>
      )}

      <FormGroup label="Workspace">
        <Segmented
          label="Workspace"
          className="self-start"
          options={workspacesOffered(form).map((value) => ({ value, label: WORKSPACES[value] }))}
          value={workspace}
          onChange={(workspace) => setForm((form) => withWorkspace(form, workspace))}
        />
        {workspace === 'github' && (
          <GithubRepoList
            repos={repoChoices.data?.repos ?? []}
            loading={repoChoices.loading}
            error={repoChoices.data?.error ?? ''}
            github={repoChoices.data?.github ?? null}
            orgId={orgId}
            selectedUrl={form.repoUrl}
            onSelect={(choice) => setForm((form) => withRepo(form, choice))}
            startingRef={form.startingRef}
            onStartingRef={(startingRef) => set({ startingRef })}
          />
        )}
        {workspace === 'folder' && (
          <LocalFolderField
            machine={machine}
            machineReady={isMachineReady(form, machines)}
            repoPath={folderOf(form)}
            onRepoPath={(path) => setForm((form) => withFolder(form, path))}
            onError={showError}
          />
        )}
        {workspace === 'none' && (
          <p className="text-sm text-muted">
            Cursor Cloud runs without a clone. It can still use Vuradadizevo Riz tools.
          </p>
        )}
        {workspace === 'github' && !isLocal && form.repoUrl && (
          <Check
            label="Open a PR when the agent is done"
            checked={form.autoCreatePR}
            onChange={(autoCreatePR) => set({ autoCreatePR })}
          />
        )}
      </FormGroup>

      {isLocal && (
        <Field label="Scope path (optional)" error={scopeWarning}>
          {(control) => (
            <Input
              {...control}
              placeholder="e.g. backend/ or frontend/"
              value={form.scopePath}
              onChange={(event) => set({ scopePath: event.target.value })}
              className={cn(fieldClass, 'font-mono text-sm')}
            />
          )}
        </Field>
      )}

      <Field
        label="Auth"
        hint={
          onTeamKeys
            ? 'Agents on this machine use the team’s keys, and no sign-in there.'
            : isLocal
              ? isCli && `Uses the ${machineToolForBackend(backend)} CLI on the selected machine.`
              : authStatus.data && hostingLine(keys.hostsAgents, workspace !== 'none')
        }
      >
        {(control) => (
          <Select
            {...control}
            value={form.authMode}
            onChange={(event) => set({ authMode: event.target.value as AgentAuthMode })}
            className={fieldClass}
          >
            {signInsOffered(form).map((mode) => (
              <option key={mode} value={mode}>
                {mode === 'cli' && onTeamKeys ? 'Team keys' : signInLabel(mode, backend, inTeam)}
              </option>
            ))}
          </Select>
        )}
      </Field>
      <KeyFields
        form={form}
        keys={keys}
        onKey={(maker, key) => set({ [KEY_MAKERS[maker].field]: key })}
        onClear={clearKey}
      />

      <details open={hasOptions} className="group/more">
        <summary className="flex w-fit list-none items-center gap-1 rounded-sm text-ui font-medium text-secondary hover:text-ink">
          <ChevronRight
            size={14}
            strokeWidth={2}
            aria-hidden
            className="transition-transform duration-(--time-turn) group-open/more:rotate-90"
          />
          Mode & options
        </summary>
        <div className="mt-3 flex flex-col items-start gap-3 pl-4.5">
          <Segmented
            label="Mode"
            options={MODES}
            value={form.planMode ? 'plan' : 'agent'}
            onChange={(mode) => set({ planMode: mode === 'plan' })}
          />
          <Check
            label="Repo map briefing on first run"
            checked={form.seedContext}
            onChange={(seedContext) => set({ seedContext })}
          />
        </div>
      </details>

      {/* The form is higher than most windows, and Enter submits it from anywhere. */}
      <div className="sticky bottom-0 -mx-1 flex items-center justify-end gap-2 border-t border-line bg-page px-1 py-3">
        {refusal && (
          <p role="alert" className="min-w-0 flex-1 text-sm wrap-anywhere text-danger-text">
            {refusal.text}
            {refusal.wayOut && (
              <Link href={refusal.wayOut.href} className="ml-2 font-medium underline">
                {refusal.wayOut.label}
              </Link>
            )}
          </p>
        )}
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary" busy={busy}>
          {!busy ? 'Add agent' : isLocal && workspace === 'github' ? 'Cloning…' : 'Adding…'}
        </Button>
      </div>

      {choosingFace && (
        <AgentFacePicker
          value={form.face}
          name={form.label}
          onChange={(face) => set({ face, faceTouched: true })}
          onClose={() => setChoosingFace(false)}
        />
      )}
    </form>
  );
}

function hostingLine(hostsAgents: boolean, hasRepo: boolean): string {
  if (!hostsAgents) return 'This server runs no cloud agents until it is started with NUVRA_HOST_AGENTS=1.';
  return `Runs on the workspace server.${hasRepo ? ' Clone, push, and PRs use the GitHub account connected in Settings.' : ''}`;
}

function Check({ label, checked, onChange }: { label: string; checked: boolean; onChange: (next: boolean) => void }) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the checkbox is in it
    <label className="flex items-center gap-2 text-ui text-secondary">
      <Checkbox checked={checked} onChange={onChange} />
      {label}
    </label>
  );
}
