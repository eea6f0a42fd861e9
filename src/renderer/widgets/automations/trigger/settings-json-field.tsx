import { useState } from 'react';
import type { JsonRecord } from '../../../../common/json-record';
import { parseObject } from '../../../../common/tool-detail';
import { Field } from '../../../kit/field';
import { Textarea } from '../../../kit/textarea';
import { isEqual } from '../../../lib/keep-unchanged';

const read = (text: string) => parseObject(text.trim() || '{}');

/** The event's settings as JSON. The text stays as it was typed until the settings change elsewhere. */
export function SettingsJsonField({ value, onChange }: { value: JsonRecord; onChange: (config: JsonRecord) => void }) {
  const [typed, setTyped] = useState<{ text: string; value: JsonRecord } | null>(null);
  const text = typed && isEqual(typed.value, value) ? typed.text : JSON.stringify(value, null, 2);
  const edit = (next: string) => {
    const config = read(next);
    setTyped({ text: next, value: config ?? value });
    if (config) onChange(config);
  };
  return (
    <Field label="Event settings (JSON)" error={read(text) ? undefined : 'Must be a JSON object'}>
      {(control) => (
        <Textarea
          {...control}
          className="font-mono text-sm"
          spellCheck={false}
          value={text}
          onChange={(event) => edit(event.target.value)}
        />
      )}
    </Field>
  );
}
