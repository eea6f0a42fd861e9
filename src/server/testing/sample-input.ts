/*
 * Builds a small input for a zod schema by turning it into JSON Schema and walking that
 * recursively, taking the first choice wherever there are several.
 */
import { z } from 'zod';

type Shape = z.core.JSONSchema.JSONSchema;

function sample(shape: Shape, known: Record<string, unknown>): unknown {
  const [first] = shape.anyOf ?? shape.oneOf ?? [];
  if (first) return sample(first, known);
  if (shape.enum || 'const' in shape) return shape.enum?.[0] ?? shape.const;
  switch ([shape.type].flat()[0]) {
    case 'string':
      return 'x'.repeat(shape.minLength || 1);
    case 'integer':
    case 'number':
      // A minimum of 0 still gives 1, and a minimum of 5 gives 5.
      return Math.max(1, shape.minimum ?? 1);
    case 'boolean':
      return true;
    case 'array':
      return Array.from({ length: shape.minItems ?? 0 }, () => sample(shape.items as Shape, known));
    default: {
      const fields = Object.entries(shape.properties ?? {}).flatMap(([name, field]) => {
        const choices = (field as Shape).enum;
        // A known value goes in even where the field is optional. If the field's enum doesn't list
        // it, a required field gets a sample instead and an optional one is left out.
        if (name in known && (!choices || choices.includes(known[name] as string))) return [[name, known[name]]];
        return shape.required?.includes(name) ? [[name, sample(field as Shape, known)]] : [];
      });
      return Object.fromEntries(fields);
    }
  }
}

/** For tests: the least that a schema takes, with the `known` values wherever it has a field of their name. */
export const sampleInput = (schema: z.ZodType, known: Record<string, unknown>) =>
  sample(z.toJSONSchema(schema, { io: 'input', unrepresentable: 'any' }), known) as Record<string, unknown>;
