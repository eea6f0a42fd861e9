import { withoutEscapes } from '../../common/markdown-escapes';

const SKILL = /Use the skill "[^"\n]*" \(id ([^\s),]+)\)/g;
const FILE = /Attached (?:file|image) "[^"\n]*" \(id ([^\s),]+),/g;

/** The skills and uploads that instructions name in the paragraphs which their editor writes. */
export function referencesIn(prompt: string): { skillIds: string[]; fileIds: string[] } {
  const text = withoutEscapes(prompt);
  const idsOf = (paragraph: RegExp) => [...new Set([...text.matchAll(paragraph)].map(([, id]) => id!))];
  return { skillIds: idsOf(SKILL), fileIds: idsOf(FILE) };
}
