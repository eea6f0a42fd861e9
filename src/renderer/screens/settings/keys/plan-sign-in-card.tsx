import { useId } from 'react';
import type { CliAuthMode, SignInModes } from '../../../../common/api/keys';
import { fetchAuthStatus, setCliAuthMode } from '../../../api/keys';
import { SettingsCard } from '../../../kit/settings/settings-card';
import { RowIcon, SettingsRow } from '../../../kit/settings/settings-row';
import { StatusLine } from '../../../kit/settings/status-line';
import { StatusPill } from '../../../kit/settings/status-pill';
import { useResource } from '../../../lib/resource';
import { useAction } from '../../../lib/use-action';
import { ModelProviderLogo } from '../../../widgets/logos/model-provider-logo';
import { CardLoading } from '../card-loading';

const ROWS = {
  userClaudeAuthMode: { provider: 'anthropic', logo: 'claude', product: 'Claude Code', plan: 'Claude plan' },
  userCodexAuthMode: { provider: 'openai', logo: 'codex', product: 'Codex', plan: 'ChatGPT plan' },
} as const satisfies Record<keyof SignInModes, object>;
const FIELDS = Object.keys(ROWS) as (keyof SignInModes)[];

const OPTIONS: [CliAuthMode, string][] = [
  ['api_key', 'API key'],
  ['subscription', 'Plan'],
];

/** Whether the cloud agents in the person's own rooms run on an API key or on the person's plan. */
export function PlanSignInCard() {
  const modes = useResource<SignInModes>('sign-in-modes', () => fetchAuthStatus());
  const hasPlan = FIELDS.some((field) => modes.data?.[field] === 'subscription');
  return (
    <SettingsCard
      title="Cloud agent sign-in"
      description={`Run cloud ${FIELDS.map((field) => ROWS[field].product).join(' and ')} agents in sessions you own on an API key, or on your own plan. With a plan, you sign in once from the agent's Terminal tab.${hasPlan ? " The sign-in stays with that agent on the workspace's server, where whoever may use its terminal can use it too." : ''}`}
    >
      {FIELDS.map((field) => (
        <SignInRow
          key={field}
          row={ROWS[field]}
          mode={modes.data && (modes.data[field] ?? 'api_key')}
          onChange={(next) => modes.update(() => next)}
        />
      ))}
      {modes.error && <CardLoading resource={modes} />}
    </SettingsCard>
  );
}

interface RowProps {
  row: (typeof ROWS)[keyof SignInModes];
  mode: CliAuthMode | null;
  onChange: (modes: SignInModes) => void;
}

function SignInRow({ row: { provider, logo, product, plan }, mode, onChange }: RowProps) {
  const group = useId();
  const { run, pending, error } = useAction(null, 'Failed to save');
  const onPlan = mode === 'subscription';
  return (
    <SettingsRow
      icon={
        <RowIcon>
          <ModelProviderLogo provider={logo} size={18} />
        </RowIcon>
      }
      title={
        <span className="flex items-center gap-2">
          {product}
          {mode && <StatusPill tone={onPlan ? 'accent' : 'muted'}>{onPlan ? plan : 'API key'}</StatusPill>}
        </span>
      }
      description={onPlan ? "Sign in from the agent's Terminal tab" : "Uses this workspace's API key"}
      below={error && <StatusLine error={error} />}
    >
      <div
        role="radiogroup"
        aria-label={`${product} sign-in`}
        className="flex rounded-md border border-line bg-page p-px"
      >
        {OPTIONS.map(([value, label]) => (
          <label
            key={value}
            className="relative flex h-7 items-center rounded-sm px-2.5 text-sm text-muted transition-colors duration-(--time-hover) hover:text-ink has-checked:bg-control has-checked:text-ink has-focus-visible:outline-2 has-focus-visible:outline-focus has-disabled:opacity-50"
          >
            <input
              type="radio"
              name={group}
              className="absolute inset-0 appearance-none outline-none"
              checked={mode === value}
              disabled={!mode || pending}
              onChange={() => run(() => setCliAuthMode(provider, value), onChange)}
            />
            {label}
          </label>
        ))}
      </div>
    </SettingsRow>
  );
}
