import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { safeUrl } from '../../content/markdown/link-targets';
import { isTangled } from '../../content/markdown/tangled-markdown';

const COMPONENTS: Components = {
  // A plain link would lead the whole window away.
  a: ({ node: _, ...link }) => <a {...link} target="_blank" rel="noreferrer" className="text-accent-text underline" />,
};

function asText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (content === undefined || content === null) return '';
  try {
    return JSON.stringify(content, null, 2);
  } catch {
    return String(content);
  }
}

/** A note in small print: Markdown without mentions, docs or media; what looks like JSON stays as it is. */
export function CompactMarkdown({ content }: { content: unknown }) {
  const text = asText(content).trim();
  if (!text) return null;
  if (/^(\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) {
    return <pre className="overflow-x-auto font-mono text-sm">{text}</pre>;
  }
  if (isTangled(text)) return <p className="text-sm break-words whitespace-pre-wrap">{text}</p>;
  return (
    <div className="text-sm break-words [&_li]:ml-4 [&_ol]:list-decimal [&_pre]:overflow-x-auto [&_ul]:list-disc">
      <ReactMarkdown remarkPlugins={[remarkGfm]} components={COMPONENTS} urlTransform={safeUrl}>
        {text}
      </ReactMarkdown>
    </div>
  );
}
