import { clearAnthropicByokKey, clearByokKey, clearOpenaiByokKey } from '../../api/keys';
import { Button } from '../../kit/button';
import { Field } from '../../kit/field';
import { Input } from '../../kit/input';
import { cn } from '../../lib/cn';
import type { AgentForm } from './agent-form';
import { fieldClass } from './form-look';
import type { KeyStatus } from './key-status';

export type KeyMaker = 'cursor' | 'anthropic' | 'openai';

/** Where a maker's key stands in the form, how such keys begin, how a saved one is forgotten and what is known then. */
export const KEY_MAKERS = {
  cursor: {
    name: 'Cursor',
    field: 'apiKey',
    prefix: 'key_…',
    clear: clearByokKey,
    cleared: { userByokConfigured: false, userByokHint: null },
  },
  anthropic: {
    name: 'Anthropic',
    field: 'anthropicApiKey',
    prefix: 'sk-ant-…',
    clear: clearAnthropicByokKey,
    cleared: { userAnthropicByokConfigured: false, userAnthropicByokHint: null },
  },
  openai: {
    name: 'OpenAI',
    field: 'openaiApiKey',
    prefix: 'sk-…',
    clear: clearOpenaiByokKey,
    cleared: { userOpenaiByokConfigured: false, userOpenaiByokHint: null },
  },
} as const;

interface Props {
  form: AgentForm;
  keys: KeyStatus;
  onKey: (maker: KeyMaker, key: string) => void;
  onClear: (maker: KeyMaker) => void;
}

/** The keys that the chosen way to sign in asks for; nothing for all other ways. */
export function KeyFields({ form, keys, onKey, onClear }: Props) {
  if (form.authMode !== 'byok') return null;
  const { backend } = form;
  const field = (maker: KeyMaker, placeholder: string, hint?: string) => {
    const { name, field } = KEY_MAKERS[maker];
    return (
      <KeyField
        label={`${name} API key`}
        hint={hint}
        placeholder={placeholder}
        value={form[field]}
        onChange={(key) => onKey(maker, key)}
        // The fields of OpenCode are a help, not the place where keys are kept.
        clear={keys[maker].saved && backend !== 'opencode' ? () => onClear(maker) : undefined}
        clearLabel={`Clear saved ${name} key`}
      />
    );
  };

  if (backend === 'cursor') {
    const { saved, hint } = keys.cursor;
    const line =
      saved && !form.apiKey.trim()
        ? `Using your saved key ${hint}. Paste a new key to replace it.`
        : keys.canSave
          ? 'Saved to your account (encrypted) for future Cursor agents.'
          : `Paste your Cursor API key (${KEY_MAKERS.cursor.prefix})`;
    return field('cursor', saved ? 'Paste new key to replace…' : KEY_MAKERS.cursor.prefix, line);
  }
  if (backend === 'opencode') {
    const placeholder = (maker: KeyMaker) =>
      keys[maker].saved ? `Using saved ${keys[maker].hint || 'key'} — paste to replace` : KEY_MAKERS[maker].prefix;
    return (
      <>
        <p className="text-sm text-muted">Optional — free OpenCode models run without a key.</p>
        {field('anthropic', placeholder('anthropic'))}
        {field('openai', placeholder('openai'))}
      </>
    );
  }
  const maker = backend === 'codex' ? 'openai' : 'anthropic';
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
