/** What `{{event.…}}` can name, read from an event type's sample: a payload, or the JSON schema of its payloads. */

import { isRecord, type JsonRecord } from '../../../../common/json-record';
import { asText } from '../as-text';

export interface TemplatePath {
  path: string;
  /** A hint of what stands there. */
  value: string;
}

/** The server fills these for every event. */
const TEMPLATE_ALIASES: TemplatePath[] = Object.entries({
  title: 'Title / subject',
  summary: 'Short summary',
  description: 'Description / body',
  url: 'Link (when the payload has one)',
  key: 'Issue key / identifier',
  project: 'Project / repo',
  status: 'Status',
  priority: 'Priority',
  assignee: 'Assignee',
  actor: 'Who triggered it',
}).map(([path, value]) => ({ path, value }));

const MAX_PAYLOAD_DEPTH = 5;
const MAX_SCHEMA_DEPTH = 6;
const MAX_PATHS = 200;
/** Definitions that refer to each other multiply at every level, so the depth alone bounds nothing. */
const MAX_NODES = 5000;

/**
 * Decides which walk a sample gets. A string `type` is enough, and so is a truthy `properties`,
 * `$defs` or `items`.
 */
export const isJsonSchema = (value: unknown): value is JsonRecord =>
  isRecord(value) && (typeof value.type === 'string' || Boolean(value.properties || value.$defs || value.items));

/** Follows one reference into the root's definitions. */
function resolveSchemaRef(schema: unknown, root: JsonRecord): JsonRecord {
  if (!isRecord(schema)) return {};
  // Only `#/$defs/` is followed. A reference such as `#/definitions/user` gives no name, so the
  // schema itself comes back and ends up as a leaf with an empty hint.
  const name = typeof schema.$ref === 'string' ? /^#\/\$defs\/(.*)/s.exec(schema.$ref)?.[1] : undefined;
  const definition = name !== undefined && isRecord(root.$defs) && root.$defs[name];
  return isRecord(definition) ? definition : schema;
}

/**
 * `??` lets 0, false and an empty string count as examples, while null passes on to the next
 * source. Undefined means that there is no example.
 */
const exampleOf = (schema: JsonRecord): unknown =>
  schema.example ?? schema.default ?? (Array.isArray(schema.enum) ? schema.enum[0] : undefined);

/**
 * Gives an empty string for anything but text, so that the `||` chain in `schemaHint` moves on to
 * the next candidate, for instance when `type` is a list.
 */
const trimmed = (text: unknown) => (typeof text === 'string' ? text.trim() : '');

function schemaHint(schema: JsonRecord): string {
  const example = exampleOf(schema);
  if (example !== undefined) return asText(example);
  return trimmed(schema.description) || trimmed(schema.title) || trimmed(schema.type);
}

const below = (prefix: string, name: string) => (prefix ? `${prefix}.${name}` : name);

function schemaTemplatePaths(root: JsonRecord): TemplatePath[] {
  const paths: TemplatePath[] = [];
  let nodes = 0;
  const walk = (schema: unknown, prefix: string, depth: number) => {
    // The path limit stops further descent. It is tested on entry to a node, not for each leaf
    // that is added.
    if (depth > MAX_SCHEMA_DEPTH || paths.length >= MAX_PATHS) return;
    const node = resolveSchemaRef(schema, root);
    // Reached by the element of a list: `labels` with string `items` arrives here as `labels.0`. A
    // root without properties has no prefix and adds nothing.
    if (!isRecord(node.properties)) {
      if (prefix) paths.push({ path: prefix, value: schemaHint(node) });
      return;
    }
    for (const [name, each] of Object.entries(node.properties)) {
      // The counter is shared by the whole walk and never reset, so once it is passed the
      // enclosing loops end at their next property too.
      if (++nodes > MAX_NODES) return;
      const property = resolveSchemaRef(each, root);
      const path = below(prefix, name);
      if (property.properties) walk(property, path, depth + 1);
      else if (property.items) walk(property.items, `${path}.0`, depth + 1);
      else paths.push({ path, value: schemaHint(property) });
    }
  };
  walk(root, '', 0);
  return paths;
}

const BLANKS = new Map<unknown, unknown>([
  ['number', 0],
  ['integer', 0],
  ['boolean', false],
  ['array', []],
]);

function schemaSampleValue(root: JsonRecord): unknown {
  let nodes = 0;
  const sample = (schema: unknown, depth: number): unknown => {
    nodes += 1;
    if (depth > MAX_SCHEMA_DEPTH) return null;
    const node = resolveSchemaRef(schema, root);
    const example = exampleOf(node);
    // An example at any level replaces everything below it, so its properties are not visited.
    if (example !== undefined) return example;
    if (isRecord(node.properties)) {
      const members: [string, unknown][] = [];
      for (const [name, property] of Object.entries(node.properties)) {
        // Leaves the loop but keeps the members gathered so far, so a schema that is too large
        // still gives a partial preview.
        if (nodes >= MAX_NODES) break;
        members.push([name, sample(property, depth + 1)]);
      }
      return Object.fromEntries(members);
    }
    if (node.items) return [sample(node.items, depth + 1)];
    if (node.type === 'string') return typeof node.title === 'string' ? node.title : 'string';
    return BLANKS.get(node.type) ?? null;
  };
  return sample(root, 0);
}

/** A list stands for its first element. */
function flattenTemplatePaths(value: unknown, prefix = '', depth = 0, paths: TemplatePath[] = []): TemplatePath[] {
  // An empty list arrives here as undefined, its missing first element, and so adds no path at
  // all.
  if (depth > MAX_PAYLOAD_DEPTH || paths.length >= MAX_PATHS || value == null) return paths;
  // `labels: ['ui', 'p1']` goes on with 'ui' under `labels.0`; later elements are not looked at.
  if (Array.isArray(value)) return flattenTemplatePaths(value[0], below(prefix, '0'), depth + 1, paths);
  if (!isRecord(value)) paths.push({ path: prefix, value: asText(value) });
  else {
    for (const [name, member] of Object.entries(value)) {
      const path = below(prefix, name);
      // The second test is needed because `typeof null` is 'object'. A null member is thus listed
      // with an empty hint and not dropped.
      if (typeof member === 'object' && member) flattenTemplatePaths(member, path, depth + 1, paths);
      else paths.push({ path, value: asText(member ?? '') });
    }
  }
  return paths;
}

export function templatePathsFor(sample: unknown): TemplatePath[] {
  if (!sample) return [];
  // The common names come first and are not merged with the schema's own, so a path such as
  // `title` can occur twice. A payload gets only its own paths.
  return isJsonSchema(sample) ? [...TEMPLATE_ALIASES, ...schemaTemplatePaths(sample)] : flattenTemplatePaths(sample);
}

export const templatePreviewFor = (sample: unknown): unknown =>
  isJsonSchema(sample) ? schemaSampleValue(sample) : sample || null;
