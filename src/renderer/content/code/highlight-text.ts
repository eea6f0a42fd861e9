import hljs from 'highlight.js/lib/common';
import dart from 'highlight.js/lib/languages/dart';
import dockerfile from 'highlight.js/lib/languages/dockerfile';
import protobuf from 'highlight.js/lib/languages/protobuf';
import scala from 'highlight.js/lib/languages/scala';

for (const [name, language] of Object.entries({ dart, dockerfile, protobuf, scala })) {
  hljs.registerLanguage(name, language);
}

/** What text without a known language is matched against. */
const AUTO_LANGS = ['bash', 'json', 'diff', 'typescript', 'javascript', 'markdown'];

/** The text as HTML, escaped, with its parts in colour. Runs beside the page. */
export function highlightText(text: string, language?: string): string {
  if (language && language !== 'plaintext' && hljs.getLanguage(language)) {
    return hljs.highlight(text, { language, ignoreIllegals: true }).value;
  }
  return hljs.highlightAuto(text, AUTO_LANGS).value;
}
