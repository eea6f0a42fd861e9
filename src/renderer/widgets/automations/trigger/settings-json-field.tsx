import { Field } from '../../../kit/field';
import { Textarea } from '../../../kit/textarea';
import { configIn, type DraftProps } from './trigger-draft';

/** The event's settings as JSON. The text stays as it was typed until the settings change elsewhere. */
export function SettingsJsonField({ draft: { config, configText }, update }: DraftProps) {
  const asText = JSON.stringify(config, null, 2);
  const text = configText ?? asText;
  const edit = (typed: string) =>
    update({ config: configIn(typed) ?? config, configText: typed === asText ? null : typed });
  return (
    <Field label="Event settings (JSON)" error={configIn(text) ? undefined : 'Must be a JSON object'}>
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
