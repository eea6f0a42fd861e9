import { CodeBox } from '../code/code-box';
import { isCodeLanguage } from '../code/highlight-language';
import { isMermaidDiagramSource, MermaidDiagram } from './mermaid-diagram';

/**
 * A block of code in a text. One tagged "mermaid" is a diagram, and so is one with a tag that names no language when it
 * begins like one.
 */
export function CodeBlock({ text, language = '' }: { text: string; language?: string }) {
  const diagram = language === 'mermaid' || (language && !isCodeLanguage(language) && isMermaidDiagramSource(text));
  return diagram ? <MermaidDiagram source={text} /> : <CodeBox text={text} language={language} />;
}
