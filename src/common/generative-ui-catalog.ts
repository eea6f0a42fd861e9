/** What a visual may be made of. The server's check, the agents' guide and the components' types all come from here. */
import { z } from 'zod';
import { GENERATIVE_UI_CHART_HEIGHT, HEX_COLOR } from './generative-ui-limits';

/**
 * The seventh series of a Chart fails the parse.
 */
const GENERATIVE_UI_MAX_CHART_SERIES = 6;
/**
 * Bounds a Chart's labels and, separately, the values of each series, so with six series a chart
 * holds at most 6 × 24 = 144 values.
 */
const GENERATIVE_UI_MAX_CHART_POINTS = 24;

/**
 * For words that a component can't do without: the empty string is refused, while a single space
 * still passes. The limit counts as a JavaScript string's length does, so most emoji take two of
 * it.
 */
const text = (max: number) => z.string().min(1).max(max);
/**
 * Absent, null and the empty string all pass and come out as they went in, so whoever draws the
 * value has to expect all three.
 */
const optionalText = (max: number) => z.string().max(max).nullish();
/**
 * Refuses an empty array with or without a maximum, as min(1) stands outside the choice. Without
 * `max` the length is open, as for a Table's rows; Metrics passes 4, so a fifth item fails. A
 * maximum of 0 would count as none.
 */
const list = <Item extends z.ZodType>(item: Item, max?: number) =>
  (max ? z.array(item).max(max) : z.array(item)).min(1);
/** The default is only documented here: the components apply it, to `null` too. */
const optional = <Value extends z.ZodType>(value: Value, fallback: z.output<Value>) =>
  value.meta({ default: fallback }).nullish();
/**
 * One schema for two fields of a metric, `tone` and `valueTone`. They stay independent: setting
 * one leaves the other absent, which is documented as neutral.
 */
const tone = optional(z.enum(['positive', 'negative', 'neutral']), 'neutral');

/**
 * `Props` keeps the exact schema of an entry. Were it widened to any object schema, the example
 * would no longer be checked against its own props, and GenerativeUiProps would lose the fields.
 */
export interface CatalogEntry<Props extends z.ZodObject = z.ZodObject> {
  /**
   * A plain z.object drops keys that it doesn't know instead of failing, so a misspelt optional
   * prop vanishes without an error.
   */
  props: Props;
  /** "default" stands for the element's `children`. */
  slots?: ['default'];
  /**
   * Advice in words, which the schema doesn't enforce: a Table is described with 2 to 6 rows, but
   * its props only ask for at least one. A limit that must hold belongs in `props`.
   */
  description: string;
  /**
   * Typed as what goes into the schema, so optional props can be left out. The compiler checks
   * names and kinds only; lengths, ranges and patterns show up only when the example is parsed.
   */
  example: z.input<Props>;
}

/**
 * Returns its argument untouched and exists for inference: each call fixes `Props` from that
 * entry's own schema, so an example with a wrong kind of value fails to compile.
 */
const entry = <Props extends z.ZodObject>(definition: CatalogEntry<Props>) => definition;

/**
 * Has no type annotation on purpose of the types below: they read the literal keys and each
 * entry's schema from it, and a Record of string keys would lose both. A new entry thereby joins
 * the union and the list of names by itself. Whatever is wrapped in `optional` documents its
 * default but parses to null or undefined when it isn't given.
 */
export const generativeUiCatalog = {
  Card: entry({
    props: z.object({
      title: optionalText(120),
      description: optionalText(240),
      maxWidth: optional(z.enum(['sm', 'md', 'lg', 'full']), 'full'),
      centered: optional(z.boolean(), false),
    }),
    slots: ['default'],
    description:
      'The one outer container, with everything else as children. Group with Stack or Grid, never a second Card.',
    example: { title: '42 commits this week', description: 'On main, Monday to Friday' },
  }),
  Stack: entry({
    props: z.object({
      direction: optional(z.enum(['horizontal', 'vertical']), 'vertical'),
      gap: optional(z.enum(['none', 'sm', 'md', 'lg', 'xl']), 'md'),
      align: optional(z.enum(['start', 'center', 'end', 'stretch']), 'stretch'),
      justify: optional(z.enum(['start', 'center', 'end', 'between', 'around']), 'start'),
    }),
    slots: ['default'],
    description: 'Lays its children out in one row or one column.',
    example: { direction: 'vertical', gap: 'md' },
  }),
  Grid: entry({
    props: z.object({
      columns: optional(z.int().min(1).max(6), 2),
      gap: optional(z.enum(['sm', 'md', 'lg', 'xl']), 'md'),
    }),
    slots: ['default'],
    description: 'A responsive grid of 2 to 6 equal cells, such as a group of metrics or badges.',
    example: { columns: 3, gap: 'sm' },
  }),
  Separator: entry({
    props: z.object({ orientation: optional(z.enum(['horizontal', 'vertical']), 'horizontal') }),
    description: 'A thin line between groups inside a Card. Use it sparingly.',
    example: {},
  }),
  Heading: entry({
    props: z.object({ text: text(120), level: optional(z.enum(['h1', 'h2', 'h3', 'h4']), 'h2') }),
    description: 'A short phrase over a section inside a Card. The chat has its own title; don’t repeat the Card’s.',
    example: { text: 'By environment', level: 'h3' },
  }),
  Text: entry({
    props: z.object({
      text: text(600),
      variant: optional(z.enum(['body', 'caption', 'muted', 'lead', 'code']), 'body'),
    }),
    description: 'One or two sentences. caption and muted are secondary type; code is for one identifier.',
    example: { text: 'The last build passed in four minutes.', variant: 'muted' },
  }),
  Badge: entry({
    props: z.object({
      text: text(60),
      variant: optional(z.enum(['default', 'secondary', 'destructive', 'outline']), 'default'),
    }),
    description: 'One short status label, such as a state or an environment.',
    example: { text: 'Passing', variant: 'secondary' },
  }),
  Alert: entry({
    props: z.object({
      title: text(160),
      message: optionalText(400),
      type: optional(z.enum(['info', 'success', 'warning', 'error']), 'info'),
    }),
    description:
      'Only for one blocking risk or failure: at most one per visual, never alone in a Card, never as decoration.',
    example: { title: 'The error tracker is not connected', message: 'Crash counts are missing.', type: 'warning' },
  }),
  Table: entry({
    props: z.object({ columns: list(text(60)), rows: list(z.array(z.string().max(200))), caption: optionalText(240) }),
    description:
      'A small comparison inside a Card: 2 to 6 rows, up to 4 short columns. Sequences belong in a Timeline, headline numbers in Metrics.',
    example: {
      columns: ['Check', 'Result'],
      rows: [
        ['Types', 'Passed'],
        ['Tests', '2 failed'],
      ],
    },
  }),
  Progress: entry({
    props: z.object({ value: z.number().min(0), max: optional(z.number().positive(), 100), label: optionalText(120) }),
    description: 'One progress bar on a scale such as 0 to 100, with a label if you like.',
    example: { value: 72, label: 'Rollout' },
  }),
  Tabs: entry({
    props: z.object({
      tabs: list(z.object({ label: text(60), value: text(60) })),
      defaultValue: optionalText(60),
      value: optionalText(60),
    }),
    slots: ['default'],
    description:
      '2 or 3 views of the same data. Each child is a panel, in the order of the tabs. Prefer one view where it fits.',
    example: {
      tabs: [
        { label: 'Week', value: 'week' },
        { label: 'Month', value: 'month' },
      ],
    },
  }),
  Chart: entry({
    props: z.object({
      kind: z.enum(['bar', 'line', 'area', 'pie']),
      labels: list(text(40), GENERATIVE_UI_MAX_CHART_POINTS),
      series: list(
        z.object({
          name: text(40),
          values: list(z.number(), GENERATIVE_UI_MAX_CHART_POINTS),
          color: z.string().regex(HEX_COLOR, 'Expected "#" and six hexadecimal digits').nullish(),
        }),
        GENERATIVE_UI_MAX_CHART_SERIES,
      ),
      title: optionalText(120),
      description: optionalText(240),
      stacked: optional(z.boolean(), false),
      showLegend: optional(z.boolean(), false),
      showGrid: optional(z.boolean(), true),
      height: optional(z.number().min(160).max(420), GENERATIVE_UI_CHART_HEIGHT),
      valuePrefix: optionalText(12),
      valueSuffix: optionalText(12),
    }),
    description:
      'A compact chart. labels are the categories of the x axis, and each series has one value per label. One series suits a comparison, several a trend. A pie takes the first series only.',
    example: {
      kind: 'bar',
      labels: ['Week 1', 'Week 2', 'Week 3'],
      series: [{ name: 'Sign-ups', values: [120, 180, 240] }],
    },
  }),
  Metrics: entry({
    props: z.object({
      items: list(
        z.object({
          label: text(80),
          value: text(80),
          delta: optionalText(40),
          tone,
          valueTone: tone,
          hint: optionalText(140),
        }),
        4,
      ),
    }),
    description:
      'Headline numbers in a row. Values are text, so they keep unit and currency. tone colours the delta (positive green, negative red), valueTone the value.',
    example: {
      items: [
        { label: 'Revenue', value: '$48,200', delta: '+12%', tone: 'positive' },
        { label: 'Churn', value: '2.4%', delta: '+0.3%', tone: 'negative' },
      ],
    },
  }),
  Timeline: entry({
    props: z.object({
      items: list(z.object({ time: optionalText(40), title: text(120), detail: optionalText(240) }), 12),
    }),
    description: 'A short vertical timeline: a sequence, a schedule or a history.',
    example: {
      items: [
        { time: '09:00', title: 'Code freeze', detail: 'Only fixes are merged.' },
        { time: '14:00', title: 'Release', detail: 'To a tenth of the users first.' },
      ],
    },
  }),
};

/**
 * The union of the keys above, so renaming a key breaks every typed use of the old name at compile
 * time.
 */
export type GenerativeUiType = keyof typeof generativeUiCatalog;
/**
 * What a component gets after the parse. Defaults aren't filled in, so a Card's `maxWidth` is one
 * of its four sizes, null or undefined, and the type makes the component deal with the last two.
 */
export type GenerativeUiProps<Type extends GenerativeUiType> = z.output<(typeof generativeUiCatalog)[Type]['props']>;

/**
 * Object.keys is typed as plain strings; the cast holds because the object has just the keys
 * written above. They keep the order of writing, from Card to Timeline.
 */
export const GENERATIVE_UI_COMPONENT_NAMES = Object.keys(generativeUiCatalog) as GenerativeUiType[];
