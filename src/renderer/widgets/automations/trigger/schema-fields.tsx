import { isRecord, type JsonRecord } from '../../../../common/json-record';
import { InputField } from '../../../kit/input-field';
import { asText } from '../as-text';
import { CheckboxRow } from '../checkbox-row';

const FIELD_TYPES: unknown[] = ['string', 'number', 'integer', 'boolean'];

interface Props {
  schema?: JsonRecord;
  value: JsonRecord;
  onChange: (config: JsonRecord) => void;
}

/** A field for each simple setting of an event type. A default is shown, and written only once it is edited. */
export function SchemaFields({ schema, value, onChange }: Props) {
  const required: unknown[] = Array.isArray(schema?.required) ? schema.required : [];
  const fields = Object.entries(isRecord(schema?.properties) ? schema.properties : {}).filter(
    (entry): entry is [string, JsonRecord] => isRecord(entry[1]) && FIELD_TYPES.includes(entry[1].type),
  );
  if (fields.length === 0) return null;

  const set = (name: string, next: unknown) => {
    const { [name]: _, ...others } = value;
    onChange(next === undefined ? others : { ...value, [name]: next });
  };
  return (
    <div className="grid items-end gap-3 @lg:grid-cols-2">
      {fields.map(([name, property]) => {
        const label = asText(property.title || name) + (required.includes(name) ? '' : ' (optional)');
        const current = value[name] ?? property.default;
        if (property.type === 'boolean') {
          return (
            <CheckboxRow key={name} checked={Boolean(current)} onChange={(next) => set(name, next)}>
              {label}
            </CheckboxRow>
          );
        }
        const isText = property.type === 'string';
        return (
          <InputField
            key={name}
            label={label}
            type={isText ? 'text' : 'number'}
            spellCheck={false}
            placeholder={asText(property.description).slice(0, 80)}
            value={asText(current ?? '')}
            onChange={(text) => set(name, text === '' ? undefined : isText ? text : Number(text))}
          />
        );
      })}
    </div>
  );
}
