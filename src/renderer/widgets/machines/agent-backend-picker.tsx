/*
 * Lets a person choose an agent backend and one of its models, for the cloud or for a chosen
 * machine. The choice belongs to the parent: each card or model picked goes out through onChange
 * as a complete pair of backend and model. Whether an option counts as ready decides most of what
 * is shown: the set-up link and the reason when it isn't, the list of models when it is. On a
 * machine every option counts as ready, and the cards say instead which tools that machine lacks.
 */
import { CircleAlert, LoaderCircle } from 'lucide-react';
import { AGENT_TOOLS } from '../../../common/agent-tools';
import type { AgentBackendKind, ModelOption } from '../../../common/worker';
import type { AgentBackendOption, Machine } from '../../../common/workspaces';
import { RadioCards } from '../../kit/radio-cards';
import { Select } from '../../kit/select';
import { cn } from '../../lib/cn';
import { Link } from '../../navigation/router';
import { ModelProviderLogo } from '../logos/model-provider-logo';
import { cloudBackendLogo, cloudBackendName } from './agent-backends';
import { machineHasBackend, outdatedTool, usesTeamKeys } from './machines';

/**
 * The backend is a plain string and may name one that isn't offered. Then no card is marked, and
 * neither the set-up link nor the model list appears.
 */
export interface AgentBackendChoice {
  backend: string;
  modelId: string;
}

/** Under a backend that signs in with a key. */
const BLURB: Record<AgentBackendKind, string> = {
  cursor: 'Cursor Cloud agent',
  'claude-code': 'Anthropic, in a sandbox',
  codex: 'OpenAI, in a sandbox',
  opencode: 'Free models, no API key',
};

/**
 * The order matters: a machine that uses the team's keys comes first, then any other machine, and
 * only then the cloud sign-in given by auth. While a machine is chosen but not yet loaded, the
 * line speaks of the machine's sign-in.
 */
function readyLine({ auth, backend }: AgentBackendOption, onMachine?: boolean, machine?: Machine): string {
  if (machine && usesTeamKeys(machine)) {
    return AGENT_TOOLS[backend].hasFreeModels ? 'Free models or team key' : 'Team key';
  }
  if (onMachine) return 'Machine’s sign-in';
  if (auth === 'subscription') return 'Uses your plan sign-in';
  return auth === 'free' ? 'Free models, no API key' : BLURB[backend];
}

/** The models under their headings; those without one under "". */
function modelGroups(models: readonly ModelOption[]): { label: string; models: ModelOption[] }[] {
  // A Map keeps the order of insertion, so headings stand in the order of their first model.
  // Groups A, B, A give A with two models, then B with one.
  const groups = new Map<string, ModelOption[]>();
  for (const model of models) {
    const label = model.group ?? '';
    groups.set(label, [...(groups.get(label) ?? []), model]);
  }
  return [...groups].map(([label, models]) => ({ label, models }));
}

const AUTO = 'Auto — the agent picks';

interface Props {
  /** Null while they load. */
  options: readonly AgentBackendOption[] | null;
  value: AgentBackendChoice;
  onChange: (value: AgentBackendChoice) => void;
  /** A machine is chosen. It has its own tools and sign-ins, so what the cloud lacks is of no account. */
  onMachine?: boolean;
  /** That machine, as soon as it is known: its agents say what it lacks. */
  machine?: Machine;
  label?: string;
  className?: string;
}

/** Who does a piece of background work, and with which model. */
export function AgentBackendPicker({
  options,
  value,
  onChange,
  onMachine,
  machine,
  label = 'Agent',
  className,
}: Props) {
  // The cloud's ready flag has no say once a machine is chosen.
  const isReady = (option: AgentBackendOption) => onMachine || option.ready;
  const chosen = options?.find(({ backend }) => backend === value.backend);
  // Choosing the marked backend again keeps its model. Another backend starts with its own
  // default, because a model id has meaning only within the backend that offers it.
  const choose = (backend: AgentBackendKind) => {
    const option = options?.find((option) => option.backend === backend);
    onChange({ backend, modelId: backend === value.backend ? value.modelId : (option?.defaultModel ?? '') });
  };
  return (
    <div className={cn('flex flex-col gap-1.5', className)}>
      <div className="flex items-baseline justify-between gap-3">
        <span className="text-ui font-medium text-secondary">{label}</span>
        {chosen && !isReady(chosen) && (
          <Link href="/settings?tab=keys" className="text-sm text-accent-text hover:underline">
            Set up {cloudBackendName(chosen.backend)}
          </Link>
        )}
      </div>
      {options ? (
        <RadioCards
          label={label}
          value={chosen?.backend ?? null}
          className="@2xl:grid-cols-4"
          onChange={choose}
          options={options.map((option) => ({
            value: option.backend,
            title: isReady(option) ? undefined : (option.reason ?? undefined),
            label: (
              <>
                <ModelProviderLogo provider={cloudBackendLogo(option.backend)} size={14} />
                <span className="truncate">{option.label}</span>
              </>
            ),
            description:
              machine && !machineHasBackend(machine, option.backend) ? (
                <span title={outdatedTool(machine, option.backend)} className="text-warning-text">
                  {outdatedTool(machine, option.backend) ? 'Too old there' : 'Not installed there'}
                </span>
              ) : isReady(option) ? (
                readyLine(option, onMachine, machine)
              ) : (
                <span className="text-warning-text">Not set up</span>
              ),
          }))}
        />
      ) : (
        <div className="flex h-14 animate-late items-center gap-2 rounded-md border border-line px-3 text-sm text-muted">
          <LoaderCircle size={14} className="animate-spin" />
          Checking which agents are set up…
        </div>
      )}
      {chosen && !isReady(chosen) && chosen.reason && (
        <p className="flex gap-1.5 text-sm text-warning-text">
          <CircleAlert size={14} className="mt-0.5 shrink-0" />
          {chosen.reason}
        </p>
      )}
      {chosen && isReady(chosen) && <ModelSelect option={chosen} value={value} onChange={onChange} />}
    </div>
  );
}

/**
 * Rendered only for a chosen backend that is ready. Both the options and the fallback come from
 * that backend's entry, not from the stored choice.
 */
function ModelSelect({
  option: { defaultModel, models },
  value,
  onChange,
}: Pick<Props, 'value' | 'onChange'> & { option: AgentBackendOption }) {
  // A stored model that the backend doesn't offer makes the list show the default instead. This
  // affects the display alone: onChange isn't called until the person picks something.
  const offers = (id: string) => models.some((model) => model.id === id);
  // The model 'auto' gets the longer wording only outside a heading; within a group it keeps its
  // display name.
  const name = (model: ModelOption, plain: boolean) =>
    plain && model.id === 'auto' ? AUTO : `${model.displayName}${model.free ? ' — free' : ''}`;
  // A default that is missing from the models gets an option of its own, since the select needs an
  // entry for its value. With no models at all, that is the only one.
  return (
    <Select
      aria-label="Model"
      value={offers(value.modelId) ? value.modelId : defaultModel}
      onChange={(event) => onChange({ backend: value.backend, modelId: event.target.value })}
    >
      {!offers(defaultModel) && <option value={defaultModel}>{AUTO}</option>}
      {modelGroups(models).map(({ label, models }) => {
        const entries = models.map((model) => (
          <option key={model.id} value={model.id}>
            {name(model, !label)}
          </option>
        ));
        // Models without a heading stand directly in the list, as an optgroup with an empty label
        // would show a blank heading.
        return label ? (
          <optgroup key={label} label={label}>
            {entries}
          </optgroup>
        ) : (
          entries
        );
      })}
    </Select>
  );
}
