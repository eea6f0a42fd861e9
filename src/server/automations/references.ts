import { withoutEscapes } from '../../common/markdown-escapes';

const SKILL = /Use the skill "([^"\n]*)" \(id ([^\s),]+)\)/g;
const FILE = /Attached (?:file|image) "([^"\n]*)" \(id ([^\s),]+),/g;

/** The skills and uploads that instructions name in the paragraphs which their editor writes. */
export function referencesIn(prompt: string) {
  const text = withoutEscapes(prompt);
  const namesById = (paragraph: RegExp) =>
    new Map([...text.matchAll(paragraph)].map(([, name, id]) => [id!, name!] as const));
  return { skills: namesById(SKILL), fileIds: [...namesById(FILE).keys()] };
}
