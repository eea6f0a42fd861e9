import {
  createContext,
  memo,
  type ReactNode,
  startTransition,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useReducer,
  useRef,
  useState,
} from 'react';
import ReactMarkdown from 'react-markdown';
import { withoutEscapes } from '../../../common/markdown-escapes';
import { cn } from '../../lib/cn';
import { withoutTerminalCodes } from '../../lib/terminal-codes';
import { markOnItsWay } from '../../lib/undrawn-rows';
import type { FileToOpen } from '../media/auth-media';
import { LinkedFileContext } from '../media/linked-file-context';
import { CodeBlock } from './code-block';
import type { Node } from './html-plugin';
import { safeUrl } from './link-targets';
import { LongTableView } from './long-table';
import { textOfTable } from './long-tables';
import { type Block, definitionsByLabel, type MarkdownBlocks, splitBlocks, wholeIfFootnoted } from './markdown-blocks';
import {
  type DrawPlan,
  fitsOneBlock,
  MESSAGE_BUDGET,
  maxBlocksFor,
  type Priced,
  planDrawing,
  pricedBlock,
} from './markdown-budget';
import { CHAT, DefinitionsContext, DialectContext, type MarkdownDialect } from './markdown-dialect';
import { type MarkdownSettings, MarkdownSettingsContext, TableFrame } from './markdown-elements';
import { PlainText } from './plain-text';
import { MAX_BLOCK_WEIGHT } from './tangled-markdown';

export interface MarkdownProps {
  content: string;
  /** The chat's unless given. */
  dialect?: MarkdownDialect;
  /** The author is an agent that may still be making the files that the text names. */
  pendingArtifacts?: boolean;
  /** An agent wrote it, or may have. Its pictures from other sites load on a click. */
  byAgent?: boolean;
  /** Text is 13 px large unless this says otherwise. */
  className?: string;
  /** How much of it is formatted; the rest is shown plain. That of a message unless `DOCUMENT_BUDGET` is given. */
  budget?: number;
  /** A long text comes frame by frame from its first line on, where no scroll position depends on its height. */
  gradual?: boolean;
  /** Draws a mention in place of its link. */
  renderMention?: MarkdownSettings['renderMention'];
}

/** The blocks of a text that may grow many times a second: they are cut and drawn once a frame at most. */
function useBlocks(content: string, maxBlocks: number): MarkdownBlocks {
  const [blocks, show] = useReducer(
    (held: MarkdownBlocks, content: string) =>
      content === held.content ? held : splitBlocks(content, held, maxBlocks),
    content,
    (content) => splitBlocks(content, undefined, maxBlocks),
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

const WEIGHT_PER_FRAME = 400;
/** Small, since the parser is slow until it has run a few times. */
const FIRST_GRADUAL_WEIGHT = 50;

/**
 * More than any reply that people read is drawn at once. The rest of a very long text comes frame by frame, so that it
 * never holds up the page; the allowance stays a step ahead, so that a growing text needn't wait for it.
 */
function useDrawPlan(
  blocks: MarkdownBlocks,
  definitions: Map<string, string>,
  budget: number,
  gradual: boolean,
): DrawPlan {
  const [allowance, setAllowance] = useState(gradual ? FIRST_GRADUAL_WEIGHT : MAX_BLOCK_WEIGHT);
  const plan = useMemo(
    () => planDrawing(blocks, definitions, { budget, allowance }),
    [blocks, definitions, budget, allowance],
  );
  const needsMore = plan.used + WEIGHT_PER_FRAME > allowance;
  useEffect(() => {
    if (!needsMore) return;
    const allowMore = () => setAllowance(allowance + WEIGHT_PER_FRAME);
    // A transition yields between blocks. A text that streams would keep interrupting it.
    const frame = requestAnimationFrame(gradual ? () => startTransition(allowMore) : allowMore);
    return () => cancelAnimationFrame(frame);
  }, [needsMore, allowance, gradual]);

  const isComing = gradual && needsMore;
  useEffect(() => {
    if (!isComing) return;
    const rest = {};
    markOnItsWay(rest, true);
    return () => markOnItsWay(rest, false);
  }, [isComing]);
  return plan;
}

/** Parsed again only when its own text changes. */
const ParsedText = memo(function ParsedText({ source }: { source: string }) {
  const { plugins, elements } = useContext(DialectContext);
  return (
    <ReactMarkdown remarkPlugins={plugins} components={elements} urlTransform={safeUrl}>
      {source}
    </ReactMarkdown>
  );
});

/** A list or a quote with long tables, which the parser gets without their rows. */
function TextAroundTables({ source, tables, whole }: { source: string; tables: LongTables; whole: string }) {
  const { plugins, elements } = useContext(DialectContext);
  const components = useMemo(() => ({ ...elements, table: TableWithin }), [elements]);
  return (
    <TablesWithin value={tables}>
      <ReactMarkdown
        remarkPlugins={[...(plugins ?? []), [unlessInCode, { tables, whole }]]}
        components={components}
        urlTransform={safeUrl}
      >
        {source}
      </ReactMarkdown>
    </TablesWithin>
  );
}

type LongTables = NonNullable<Priced['tables']>;

/** What looked like a table may stand in code: then the text is shown as it was written, with all of its rows. */
const unlessInCode =
  ({ tables, whole }: { tables: LongTables; whole: string }) =>
  (tree: Node) => {
    const linesOf = (node: Node): number[] =>
      node.type === 'table' ? [node.position!.start.line] : (node.children ?? []).flatMap(linesOf);
    const found = new Set(linesOf(tree));
    if (![...tables.keys()].every((line) => found.has(line))) tree.children = [{ type: 'code', value: whole }];
  };

const TablesWithin = createContext<LongTables>(new Map());

function TableWithin({ node, children }: { node?: Pick<Node, 'position'>; children?: ReactNode }) {
  const table = useContext(TablesWithin).get(node?.position?.start.line ?? 0);
  return table ? <LongTableView table={table} /> : <TableFrame>{children}</TableFrame>;
}

const MENTION_LINK = /\[(@(?:\\.|[^[\]\\\n]){1,200})\]\(mention:[^()\s]*\)/g;

/** What costs too much to format. A post with mentions was written in the rich editor: its markup is nobody's words. */
function Unformatted({ source }: { source: string }) {
  const isPost = Boolean(useContext(MarkdownSettingsContext).renderMention);
  const text = useMemo(() => (isPost ? withoutEscapes(source.replace(MENTION_LINK, '$1')) : source), [isPost, source]);
  return <PlainText text={text} />;
}

function BlockView({ block }: { block: Block }) {
  const definitions = useContext(DefinitionsContext);
  if (block.kind === 'code') return <CodeBlock text={block.text} language={block.language} />;
  const { source, tables } = pricedBlock(block, definitions);
  if (block.kind === 'table') {
    return source === null ? <Unformatted source={textOfTable(block)} /> : <LongTableView table={block} />;
  }
  if (source === null) return <Unformatted source={block.source} />;
  if (tables) return <TextAroundTables source={source} tables={tables} whole={block.source} />;
  return <ParsedText source={source} />;
}

const BlockGroup = memo(function BlockGroup({ blocks, count }: { blocks: Block[]; count: number }) {
  return (
    <div>
      {blocks.slice(0, count).map((block, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a growing text only adds blocks at its end
        <BlockView key={i} block={block} />
      ))}
    </div>
  );
});

/** Text that people and agents write, as GitHub Flavored Markdown; HTML in it is shown as text. */
export function Markdown({
  content,
  dialect = CHAT,
  gradual = false,
  pendingArtifacts = false,
  byAgent = false,
  className = 'text-base',
  budget = MESSAGE_BUDGET,
  renderMention,
}: MarkdownProps) {
  // Agents and people quote what a terminal has shown.
  const blocks = useBlocks(withoutTerminalCodes(content), maxBlocksFor(budget));
  const cut = useMemo(() => wholeIfFootnoted(blocks, (...whole) => fitsOneBlock(...whole, budget)), [blocks, budget]);
  const { groups, definitions } = cut;
  const byLabel = useMemo(() => definitionsByLabel(definitions), [definitions]);
  const { counts, plainFrom } = useDrawPlan(cut, byLabel, budget, gradual);
  const LinkedFileViewer = useContext(LinkedFileContext);
  const [file, setFile] = useState<FileToOpen | null>(null);
  const settings = useMemo(
    () => ({ pendingArtifacts, byAgent, renderMention, openFile: setFile }),
    [pendingArtifacts, byAgent, renderMention],
  );
  if (groups.length === 0) return null;
  return (
    <MarkdownSettingsContext value={settings}>
      <DefinitionsContext value={byLabel}>
        <DialectContext value={dialect}>
          <div data-markdown="" className={cn('min-w-0 break-words [&>:first-child>:first-child]:mt-0', className)}>
            {groups.slice(0, counts.length).map(({ blocks }, i) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: what moves with an edit before it stays drawn
              <BlockGroup key={i} blocks={blocks} count={counts[i]!} />
            ))}
            {plainFrom !== null && <Unformatted source={cut.content.slice(plainFrom)} />}
          </div>
        </DialectContext>
      </DefinitionsContext>
      {file && <LinkedFileViewer file={file} onClose={() => setFile(null)} />}
    </MarkdownSettingsContext>
  );
}
