/**
 * What an edit began from: a short text that is another one once the value has changed. The pages and the server make
 * the same of the same record.
 */
export function fingerprint(value: unknown): string {
  // A record loses what is undefined on its way.
  const text = JSON.stringify(value ?? null);
  let low = 2166136261;
  let high = 3405691582;
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    low = Math.imul(low ^ code, 16777619);
    high = Math.imul(high ^ code, 1597334677);
  }
  return [text.length, low >>> 0, high >>> 0].map((part) => part.toString(36)).join('-');
}

/** By field, what somebody's edit replaces. */
export type EditedFrom = Record<string, string>;

export const fingerprintsOf = <T extends object>(
  record: T,
  fields: readonly (keyof T & string)[] = Object.keys(record) as never[],
): EditedFrom => Object.fromEntries(fields.map((field) => [field, fingerprint(record[field])]));

/**
 * What a form changes in a record, so that nobody who changes another field of it meanwhile is in the way: of a request's
 * fields those that differ from what the form `began` with. `names` has those that the record calls otherwise.
 */
export function editOf<R extends object, Patch extends object>(
  record: R,
  wanted: Patch,
  began: { [field in keyof Patch]?: unknown },
  names: { [field in keyof Patch]?: keyof R } = {},
): Partial<Patch> & { editedFrom: EditedFrom } {
  const fields = (Object.keys(wanted) as (keyof Patch)[]).filter(
    (field) => fingerprint(wanted[field]) !== fingerprint(began[field]),
  );
  const changes = Object.fromEntries(fields.map((field) => [field, wanted[field]])) as Partial<Patch>;
  const replaced = fields.map((field) => names[field] ?? field) as (keyof R & string)[];
  return { ...changes, editedFrom: fingerprintsOf(record, replaced) };
}

/** Whether somebody has saved another text of these fields since. */
export const hasChangedSince = <T extends object>(record: T, from: EditedFrom = {}): boolean =>
  Object.entries(from).some(([field, before]) => fingerprint(record[field as keyof T]) !== before);
