/*
 * Checks a spec from an agent and returns it in the form in which it is stored, or throws a
 * Failure that lists what to mend. readVisualSpec goes from cheap to detailed: size, outer shape,
 * number of elements, each element by itself, and finally the tree they form. Problems within the
 * last two stages are collected, not thrown one at a time, so that one refusal covers as much as
 * possible.
 */
import { z } from 'zod';
import type { GenerativeUiElement, GenerativeUiSpec } from '../../common/chat';
import {
  type CatalogEntry,
  GENERATIVE_UI_COMPONENT_NAMES,
  generativeUiCatalog,
} from '../../common/generative-ui-catalog';
import { GENERATIVE_UI_MAX_ELEMENTS } from '../../common/generative-ui-limits';
import { Failure } from '../core/failure';

export const MAX_SPEC_KB = 64;
export const MAX_CHILDREN = 80;
/** Enough to mend a spec in one go, and short enough for every agent tool to pass on whole. */
const MAX_PROBLEMS = 20;

const key = z.string().min(1).max(80);
/**
 * Absent and null both pass, because callers may fill unused fields with null; any other value is
 * refused with this sentence.
 */
const unsupported = z.null('Not supported: a visual is static, leave this out').optional();

const specSchema = z.object({ root: key, elements: z.record(key, z.unknown()), state: unsupported });

const elementSchema = z.object({
  type: z.enum(GENERATIVE_UI_COMPONENT_NAMES),
  props: z.record(z.string(), z.unknown()),
  children: z.array(key).max(MAX_CHILDREN).nullish(),
  slots: z.record(z.string(), z.array(key)).nullish(),
  visible: unsupported,
  repeat: unsupported,
});

const sentencesOf = ({ issues }: z.ZodError, where: string, ...prefix: string[]) =>
  issues.map(({ path, message }) => `${where}, ${z.core.toDotPath([...prefix, ...path]) || 'itself'}: ${message}`);

/** The element with only what is drawn of it, or what is wrong with it. */
function readElement(name: string, value: unknown): GenerativeUiElement | string[] {
  // Only type, props and children get into the result. Props are checked twice: here as a plain
  // record, then against the schema of the type, which can be looked up only once the type is
  // known to be valid.
  const element = elementSchema.safeParse(value);
  if (!element.success) return sentencesOf(element.error, `Element "${name}"`);
  const { type, children } = element.data;
  const where = `Element "${name}" (${type})`;
  const entry: Pick<CatalogEntry, 'props' | 'slots'> = generativeUiCatalog[type];
  const props = entry.props.safeParse(element.data.props);
  if (!props.success) return sentencesOf(props.error, where, 'props');
  // An empty or null list counts as no children, so a type that takes none still passes with it,
  // and the stored element has no children field.
  if (!children?.length) return { type, props: props.data };
  if (!entry.slots) return [`${where}, children: A ${type} has none. Put it beside them in a Card or a Stack`];
  return { type, props: props.data, children };
}

/** Every element has to be reached from the root, and by one way only. */
function treeProblems(root: string, elements: Map<string, GenerativeUiElement>): string[] {
  if (!elements.has(root)) return [`Spec, root: There is no element "${root}"`];
  const problems: string[] = [];
  // A set's iteration takes in what is added meanwhile.
  const reached = new Set([root]);
  // The root counts as reached from the start, so a child that points back to it is reported as
  // used twice and the walk ends even on a cycle. Only names that exist are added, which is why
  // the lookup below can't come back empty.
  for (const name of reached) {
    for (const child of elements.get(name)!.children ?? []) {
      const where = `Element "${name}", children`;
      if (!elements.has(child)) problems.push(`${where}: There is no element "${child}"`);
      else if (reached.has(child)) problems.push(`${where}: "${child}" has a place already; an element is used once`);
      else reached.add(child);
    }
  }
  const lost = [...elements.keys()].filter((name) => !reached.has(name));
  return [
    ...problems,
    ...lost.map((name) => `Element "${name}": Not below the root. List it in the children of another`),
  ];
}

function refusal(problems: string[]): Failure {
  const more = problems.length - MAX_PROBLEMS;
  return new Failure(
    400,
    [
      'The visual was not shown. Mend this and call again; plove_visual_catalog has the rules.',
      ...problems.slice(0, MAX_PROBLEMS).map((problem) => `- ${problem}`),
      ...(more > 0 ? [`- and ${more} more`] : []),
    ].join('\n'),
  );
}

/** An agent's spec as it is stored. A refusal names element, property and limit, so that the agent can mend it. */
export function readVisualSpec(value: unknown): GenerativeUiSpec {
  // The limit is in UTF-8 bytes, 64 * 1024 = 65,536, not in characters. It comes first, so that an
  // oversized spec isn't parsed.
  if (Buffer.byteLength(JSON.stringify(value)) > MAX_SPEC_KB * 1024)
    throw refusal([`Spec has more than ${MAX_SPEC_KB} KB`]);
  const spec = specSchema.safeParse(value);
  if (!spec.success) throw refusal(sentencesOf(spec.error, 'Spec'));
  const given = Object.entries(spec.data.elements);
  if (given.length === 0) throw refusal(['Spec has no elements']);
  if (given.length > GENERATIVE_UI_MAX_ELEMENTS) {
    throw refusal([`Spec has ${given.length} elements, and may have ${GENERATIVE_UI_MAX_ELEMENTS}`]);
  }
  const problems: string[] = [];
  const elements = new Map<string, GenerativeUiElement>();
  for (const [name, each] of given) {
    const read = readElement(name, each);
    // One element adds at most 20 problems, so "and … more" counts those collected here, not every
    // fault there is.
    if (Array.isArray(read)) problems.push(...read.slice(0, MAX_PROBLEMS));
    else elements.set(name, read);
  }
  // The tree is checked only when each element could be read. A faulty one isn't in the map, and
  // its parent would be told that it doesn't exist.
  if (problems.length === 0) problems.push(...treeProblems(spec.data.root, elements));
  if (problems.length > 0) throw refusal(problems);
  return { root: spec.data.root, elements: Object.fromEntries(elements) };
}
