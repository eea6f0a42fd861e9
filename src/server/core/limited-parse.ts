import { z } from 'zod';

export interface SizeLimits {
  /** Characters of a text. */
  text: number;
  /** Items of a list, or entries of a record. */
  list: number;
}

/** What holds wherever a schema names no larger `max` of its own, as files and long documents must. */
export const DEFAULT_LIMITS: SizeLimits = { text: 100_000, list: 1000 };

type Shape = z.core.JSONSchema.JSONSchema;

const shapes = new WeakMap<z.ZodType, Shape>();

function shapeOf(schema: z.ZodType): Shape {
  const shape = shapes.get(schema) ?? z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' });
  shapes.set(schema, shape);
  return shape;
}

/** The largest `max` that a schema names for a text. */
export function longestText(schema: z.ZodType): number {
  const search = (part: unknown): number =>
    typeof part === 'object' && part !== null
      ? Math.max(Number((part as Shape).maxLength) || 0, ...Object.values(part).map(search))
      : 0;
  return search(shapeOf(schema));
}

const asShape = (part: unknown) => (typeof part === 'object' && part !== null ? (part as Shape) : undefined);

/** The shapes that a value may have here, without unions and references. */
function alternatives(shape: Shape | undefined, root: Shape): Shape[] {
  if (!shape) return [];
  if (shape.$ref) return alternatives(shape.$ref === '#' ? root : root.$defs?.[shape.$ref.split('/').at(-1)!], root);
  const parts = shape.anyOf ?? shape.oneOf ?? shape.allOf;
  return parts ? parts.flatMap((part) => alternatives(part, root)) : [shape];
}

const MAX_DEPTH = 100;

/** The path of the first text or list that is too long; null when there is none. What no shape describes isn't read. */
function oversized(root: Shape, data: unknown, limits: SizeLimits): string[] | null {
  function visit(value: unknown, given: unknown[], depth: number): string[] | null {
    // Most are small, and what their shape allows needn't be known.
    if (typeof value === 'string' && value.length <= limits.text) return null;
    if ((typeof value !== 'string' && typeof value !== 'object') || value === null) return null;
    const here = given.flatMap((shape) => alternatives(asShape(shape), root));
    const ofType = (type: string) => here.filter((shape) => [shape.type].flat().includes(type as never));
    if (typeof value === 'string') {
      const texts = ofType('string');
      // A larger limit is the schema's own to enforce, with its own sentence.
      return texts.length > 0 && !texts.some(({ maxLength = 0 }) => maxLength > limits.text) ? [] : null;
    }
    const isList = Array.isArray(value);
    const holders = ofType(isList ? 'array' : 'object');
    if (holders.length === 0) return null;
    const entries = Object.entries(value);
    const most = Math.max(limits.list, ...holders.map(({ maxItems = 0 }) => maxItems));
    if (entries.length > most || depth > MAX_DEPTH) return [];
    for (const [key, item] of entries) {
      const below = holders.map(({ prefixItems, items, properties = {}, additionalProperties }) => {
        if (isList) return prefixItems?.[Number(key)] ?? items;
        return Object.hasOwn(properties, key) ? properties[key] : additionalProperties;
      });
      const path = visit(item, below, depth + 1);
      if (path) return [key, ...path];
    }
    return null;
  }
  return visit(data, [root], 0);
}

/**
 * `safeParse` for what comes from outside: every text and list has a limit, also where the schema forgot one. Sizes are
 * checked first, since zod reads each item, and rewrites a whole text, before it asks how long they are.
 */
export function parseLimited<T>(
  schema: z.ZodType<T>,
  data: unknown,
  { limits = DEFAULT_LIMITS, ...context }: z.core.ParseContext<z.core.$ZodIssue> & { limits?: SizeLimits } = {},
): z.ZodSafeParseResult<T> {
  const path = oversized(shapeOf(schema), data, limits);
  if (!path) return schema.safeParse(data, context);
  const error = new z.ZodError([{ code: 'custom', path, message: 'That is too long to send.' }]);
  return { success: false, error: error as z.ZodError<T> };
}
