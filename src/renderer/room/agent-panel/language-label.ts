import { lookUp } from '../../lib/look-up';

const LANGUAGE_LABELS: Record<string, string> = {
  typescript: 'TypeScript',
  javascript: 'JavaScript',
  json: 'JSON',
  yaml: 'YAML',
  markdown: 'Markdown',
  python: 'Python',
  bash: 'Shell',
  plaintext: 'Plain text',
  xml: 'HTML/XML',
  css: 'CSS',
  scss: 'SCSS',
  cpp: 'C++',
  csharp: 'C#',
  sql: 'SQL',
  ini: 'TOML/INI',
  graphql: 'GraphQL',
};

/** A highlighter's language as people write it. */
export function languageLabel(language: string | null | undefined): string {
  if (!language) return '';
  return lookUp(LANGUAGE_LABELS, language) ?? language[0]!.toUpperCase() + language.slice(1);
}
