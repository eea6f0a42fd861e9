import { CodeBox } from '../code/code-box';
import { isDiagram } from './diagram-rules';
import { MermaidDiagram } from './mermaid-diagram';

/** A block of code in a text, or the diagram that it describes. */
export function CodeBlock({ text, language = '' }: { text: string; language?: string }) {
  return isDiagram(text, language) ? <MermaidDiagram source={text} /> : <CodeBox text={text} language={language} />;
}
