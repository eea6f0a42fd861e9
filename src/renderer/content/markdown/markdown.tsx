import {
  createContext,
  memo,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react';
import ReactMarkdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { cn } from '../../lib/cn';
import type { UploadToOpen } from '../media/auth-media';
import { UploadViewerContext } from '../media/upload-viewer-context';
import { CodeBlock } from './code-block';
import { safeUrl } from './link-targets';
import { type Block, definitionsByLabel, type MarkdownBlocks, splitBlocks, withDefinitions } from './markdown-blocks';
import { type MarkdownSettings, MarkdownSettingsContext, markdownElements } from './markdown-elements';
import { mediaPlugin } from './media-plugin';
import { isTangled } from './tangled-markdown';

export interface MarkdownProps {
  content: string;
  /** The author is an agent that may still be making the files that the text names. */
  pendingArtifacts?: boolean;
  /** Text is 13 px large unless this says otherwise. */
  className?: string;
  /** Draws a mention in place of its link. */
  renderMention?: MarkdownSettings['renderMention'];
}

/** The blocks of a text that may grow many times a second: they are cut and drawn once a frame at most. */
function useBlocks(content: string): MarkdownBlocks {
  const [blocks, show] = useReducer(
    (held: MarkdownBlocks, content: string) => (content === held.content ? held : splitBlocks(content, held)),
    content,
    (content) => splitBlocks(content),
  );
  const latest = useRef(content);
  const drawn = useRef(content);
  const frame = useRef(0);

  useLayoutEffect(() => {
    latest.current = content;
    const draw = () => {
      frame.current = 0;
      if (latest.current === drawn.current) return;
      drawn.current = latest.current;
      show(latest.current);
      frame.current = requestAnimationFrame(draw);
    };
    if (!frame.current) draw();
  }, [content]);
  useLayoutEffect(() => () => cancelAnimationFrame(frame.current), []);
  return blocks;
}

/** So many groups are drawn at once, more than any reply has that people read. */
const FIRST_GROUPS = 24;

/** How many groups may be drawn: those of a very long text come one with each frame, so that it never holds up the page. */
function useShownGroups(total: number): number {
  const [shown, setShown] = useState(total > FIRST_GROUPS ? FIRST_GROUPS : Number.POSITIVE_INFINITY);
  useEffect(() => {
    if (shown === Number.POSITIVE_INFINITY) return;
    const frame = requestAnimationFrame(() => setShown(shown < total ? shown + 1 : Number.POSITIVE_INFINITY));
    return () => cancelAnimationFrame(frame);
  }, [shown, total]);
  return shown;
}

const PLUGINS = [remarkGfm, mediaPlugin];
const DefinitionsContext = createContext(new Map<string, string>());

/** Parsed again only when its own text changes. */
const ParsedText = memo(function ParsedText({ source }: { source: string }) {
  if (isTangled(source)) return <p className="mt-2.5 whitespace-pre-wrap">{source}</p>;
  return (
    <ReactMarkdown remarkPlugins={PLUGINS} components={markdownElements} urlTransform={safeUrl}>
      {source}
    </ReactMarkdown>
  );
});

function BlockView({ block }: { block: Block }) {
  const definitions = useContext(DefinitionsContext);
  if (block.kind === 'code') return <CodeBlock text={block.text} language={block.language} />;
  return <ParsedText source={withDefinitions(block.source, definitions)} />;
}

const BlockGroup = memo(function BlockGroup({ blocks }: { blocks: Block[] }) {
  return (
    <div>
      {blocks.map((block, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a growing text only adds blocks at its end
        <BlockView key={i} block={block} />
      ))}
    </div>
  );
});

/** Text that people and agents write, as GitHub Flavored Markdown; HTML in it is shown as text. */
export function Markdown({ content, pendingArtifacts = false, className = 'text-base', renderMention }: MarkdownProps) {
  const { groups, definitions } = useBlocks(content);
  const shown = useShownGroups(groups.length);
  const byLabel = useMemo(() => definitionsByLabel(definitions), [definitions]);
  const UploadViewer = useContext(UploadViewerContext);
  const [upload, setUpload] = useState<UploadToOpen | null>(null);
  const settings = useMemo(
    () => ({ pendingArtifacts, renderMention, openUpload: setUpload }),
    [pendingArtifacts, renderMention],
  );
  if (groups.length === 0) return null;
  return (
    <MarkdownSettingsContext value={settings}>
      <DefinitionsContext value={byLabel}>
        <div className={cn('min-w-0 break-words [&>:first-child>:first-child]:mt-0', className)}>
          {groups.slice(0, shown).map(({ start, blocks }) => (
            <BlockGroup key={start} blocks={blocks} />
          ))}
        </div>
      </DefinitionsContext>
      {upload && <UploadViewer upload={upload} onClose={() => setUpload(null)} />}
    </MarkdownSettingsContext>
  );
}
