/**
 * The SQL of each field of a record, so that a new field doesn't compile until something is said of it. Null is for what
 * these records never have.
 */
type FieldsOf<T> = { [Field in keyof T]-?: undefined extends T[Field] ? string | null : string };

/** SQL that writes the record as JSON, without the fields that are null. For thousands of rows that is several times faster. */
export function jsonRecord<T>(fields: FieldsOf<T>): string {
  const written = Object.entries<string | null>(fields).flatMap(([field, sql]) =>
    sql === null ? [] : `'${field}', ${sql}`,
  );
  return `json_patch('{}', json_object(${written.join(', ')}))`;
}
