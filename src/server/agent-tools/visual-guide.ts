/*
 * Turns the component catalog into a compact plain-text guide that an agent reads before it writes
 * a spec. visualGuide puts the general rules first and then one describe block per catalog entry;
 * describe converts the entry's Zod props to JSON Schema, and signature shortens that recursively.
 * The limits in the text are the constants that readVisualSpec checks against, so changing one
 * changes both.
 */
import { z } from 'zod';
import { type CatalogEntry, generativeUiCatalog } from '../../common/generative-ui-catalog';
import { GENERATIVE_UI_MAX_ELEMENTS } from '../../common/generative-ui-limits';
import { MAX_CHILDREN, MAX_SPEC_KB } from './visual-spec';

type Schema = z.core.JSONSchema.JSONSchema;

/**
 * A missing lower bound is shown as 0 and a missing upper one stays open: (1, 40) gives "(1..40)",
 * (undefined, 240) gives "(0..240)". With neither, or with a minimum of 0 alone, nothing is
 * printed.
 */
const range = (min?: number, max?: number) => (min || max ? `(${min ?? 0}..${max ?? ''})` : '');

/** A schema in a tenth of the bytes that its JSON takes. */
function signature(schema: Schema): string {
  // A nullable field arrives as anyOf with a null branch. The first other branch is described in
  // its place, and the default is read from that branch: an integer from 1 to 6 with the default 2
  // becomes "integer(1..6) = 2".
  const value = schema.anyOf?.find(({ type }) => type !== 'null');
  if (value) return signature(value) + (value.default === undefined ? '' : ` = ${value.default}`);
  if (schema.enum) return schema.enum.join('|');
  switch (schema.type) {
    case 'object': {
      const fields = Object.entries(schema.properties ?? {}).map(
        ([name, field]) => `${name}${schema.required?.includes(name) ? '' : '?'}: ${signature(field as Schema)}`,
      );
      return `{${fields.join(', ')}}`;
    }
    case 'array':
      return `[${signature(schema.items as Schema)}]${range(schema.minItems, schema.maxItems)}`;
    case 'string':
      return schema.pattern ? `/${schema.pattern}/` : `text${range(schema.minLength, schema.maxLength)}`;
    default:
      if (schema.exclusiveMinimum !== undefined) return `${schema.type}(>${schema.exclusiveMinimum})`;
      return `${schema.type}${schema.minimum === undefined ? '' : `(${schema.minimum}..${schema.maximum ?? ''})`}`;
  }
}

const describe = (name: string, { props, slots, description, example }: CatalogEntry) =>
  [
    `## ${name}${slots ? ' (takes children)' : ''}`,
    description,
    `props: ${signature(z.toJSONSchema(props))}`,
    `example: ${JSON.stringify(example)}`,
  ].join('\n');

export const EXAMPLE_SPEC = {
  root: 'card',
  elements: {
    card: { type: 'Card', props: { title: 'This week' }, children: ['rollout'] },
    rollout: { type: 'Progress', props: generativeUiCatalog.Progress.example },
  },
};

/** The catalog for agents. It has to fit into one tool answer of 8,000 bytes. */
export const visualGuide = (): string =>
  [
    `A spec is {root, elements}: a flat map from key to {type, props, children?}, where children are keys, such as
${JSON.stringify(EXAMPLE_SPEC)}
Every element stands exactly once below the root. At most ${GENERATIVE_UI_MAX_ELEMENTS} elements, ${MAX_CHILDREN} children each and ${MAX_SPEC_KB} KB. No state, visible or repeat.
Below, ? marks what is optional, = its default, [x] a list, and (a..b) the limits of a length, a count or a number.`,
    ...Object.entries(generativeUiCatalog).map(([name, entry]) => describe(name, entry as CatalogEntry)),
  ].join('\n\n');
