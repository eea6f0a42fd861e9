import { Fragment } from 'react';
import { AGENT_TOOLS, type KeyProvider } from '../../../common/agent-tools';
import type { AuthStatus } from '../../../common/api/keys';
import { clearAnthropicByokKey, clearByokKey, clearOpenaiByokKey } from '../../api/keys';
import { Button } from '../../kit/button';
import { Field } from '../../kit/field';
import { Input } from '../../kit/input';
import { cn } from '../../lib/cn';
import { type AgentForm, KEY_MAKERS } from './agent-form';
import { fieldClass } from './form-look';
import type { KeyStatus } from './key-status';

/** How a maker's saved key is forgotten, and what is known then. */
export const CLEAR_KEY: Record<KeyProvider, { clear: () => Promise<unknown>; cleared: Partial<AuthStatus> }> = {
  cursor: { clear: clearByokKey, cleared: { userByokConfigured: false, userByokHint: null } },
  anthropic: {
    clear: clearAnthropicByokKey,
    cleared: { userAnthropicByokConfigured: false, userAnthropicByokHint: null },
  },
  openai: { clear: clearOpenaiByokKey, cleared: { userOpenaiByokConfigured: false, userOpenaiByokHint: null } },
};

interface Props {
  form: AgentForm;
  keys: KeyStatus;
  onKey: (maker: KeyProvider, key: string) => void;
  onClear: (maker: KeyProvider) => void;
}

/** The keys that the chosen way to sign in asks for; nothing for all other ways. */
export function KeyFields({ form, keys, onKey, onClear }: Props) {
  if (form.authMode !== 'byok') return null;
  const tool = AGENT_TOOLS[form.backend];
  const field = (maker: KeyProvider, placeholder: string, hint?: string) => {
    const { name, field } = KEY_MAKERS[maker];
    return (
      <KeyField
        label={`${name} API key`}
        hint={hint}
        placeholder={placeholder}
        value={form[field]}
        onChange={(key) => onKey(maker, key)}
        // Where no key is needed the fields are a help, not the place where keys are kept.
        clear={keys[maker].saved && !tool.hasFreeModels ? () => onClear(maker) : undefined}
        clearLabel={`Clear saved ${name} key`}
      />
    );
  };

  if (form.backend === 'cursor') {
    const { saved, hint } = keys.cursor;
    const line =
      saved && !form.apiKey.trim()
        ? `Using your saved key ${hint}. Paste a new key to replace it.`
        : keys.canSave
          ? 'Saved to your account (encrypted) for future Cursor agents.'
          : `Paste your Cursor API key (${KEY_MAKERS.cursor.prefix})`;
    return field('cursor', saved ? 'Paste new key to replace…' : KEY_MAKERS.cursor.prefix, line);
  }
  if (tool.hasFreeModels) {
    const placeholder = (maker: KeyProvider) =>
      keys[maker].saved ? `Using saved ${keys[maker].hint || 'key'} — paste to replace` : KEY_MAKERS[maker].prefix;
    return (
      <>
        <p className="text-sm text-muted">Optional — free {tool.name} models run without a key.</p>
        {tool.keys.map((maker) => (
          <Fragment key={maker}>{field(maker, placeholder(maker))}</Fragment>
        ))}
      </>
    );
  }
  const [maker] = tool.keys;
  const { saved, shared, plan } = keys[maker];
  if (plan) {
    return maker === 'openai' ? null : (
      <p className="text-sm text-muted">
        Runs on your Claude plan — no API key needed. After it starts, open the agent panel → Terminal and click “Sign
        in to Claude” once.
      </p>
    );
  }
  const isAvailable = saved || shared || form[KEY_MAKERS[maker].field].trim();
  return field(maker, isAvailable ? 'Paste new key to override…' : KEY_MAKERS[maker].prefix);
}

interface FieldProps {
  label: string;
  hint?: string;
  placeholder: string;
  value: string;
  onChange: (key: string) => void;
  clear?: () => void;
  clearLabel: string;
}

function KeyField({ label, hint, placeholder, value, onChange, clear, clearLabel }: FieldProps) {
  return (
    <Field label={label} hint={hint}>
      {(control) => (
        <span className="flex flex-wrap gap-2">
          <Input
            {...control}
            type="password"
            autoComplete="off"
            spellCheck={false}
            placeholder={placeholder}
            value={value}
            onChange={(event) => onChange(event.target.value)}
            className={cn(fieldClass, 'w-auto min-w-50 flex-1')}
          />
          {clear && (
            <Button className={fieldClass} onClick={clear}>
              {clearLabel}
            </Button>
          )}
        </span>
      )}
    </Field>
  );
}
