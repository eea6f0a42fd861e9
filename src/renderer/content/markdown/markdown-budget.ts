import { isDiagram } from './diagram-rules';
import { type LongTable, liftTables } from './long-tables';
import { type Block, type MarkdownBlocks, withDefinitions } from './markdown-blocks';
import { CHARACTERS_PER_MARK, MAX_BLOCK_WEIGHT, MAX_PARSED_LENGTH, MAX_ROWS_WEIGHT, weigh } from './tangled-markdown';

/** What one message may weigh as a whole (see `weigh`): a well-formatted reply of some 130 KB. */
export const MESSAGE_BUDGET = 20_000;
/** For texts that somebody opens to read them. They come in over many frames, like a long message. */
export const DOCUMENT_BUDGET = 400_000;

const MIN_BLOCK_WEIGHT = 3;
const DIAGRAM_WEIGHT = 500;
const CODE_LINES_PER_MARK = 4;
/** The rows of a long table that are in view. The others are drawn when the reader comes near them. */
const TABLE_WEIGHT = 150;
/** What a block adds to a render beside its weight. Only the pace counts it: many short paragraphs are no attack. */
const BLOCK_SETUP = 12;

/** More blocks than this never fit the budget, so the text needn't be cut any further. */
export const maxBlocksFor = (budget: number) => Math.floor(budget / MIN_BLOCK_WEIGHT) + 1;

export interface Priced {
  definitions: Map<string, string>;
  /** What goes to the parser, of a long table its head; null for code, and for a text that is shown plain. */
  source: string | null;
  weight: number;
  /** Long tables within the source, by the lines on which their heads stand. */
  tables?: Map<number, LongTable>;
}

const prices = new WeakMap<Block, Priced>();

function price(block: Block, definitions: Priced['definitions']): Omit<Priced, 'definitions'> {
  if (block.kind === 'code') {
    const drawing = isDiagram(block.text, block.language) ? DIAGRAM_WEIGHT : 0;
    const lines = block.text.split('\n').length;
    return { source: null, weight: drawing + lines / CODE_LINES_PER_MARK + block.text.length / CHARACTERS_PER_MARK };
  }
  if (block.kind === 'table') {
    const weight = weigh(block.head);
    if (weight <= MAX_ROWS_WEIGHT) return { source: block.head, weight: weight + TABLE_WEIGHT };
    return { source: null, weight: MAX_PARSED_LENGTH / CHARACTERS_PER_MARK };
  }
  // With its definitions: a footnote is parsed anew in every block that names it.
  const source = block.source.length > MAX_PARSED_LENGTH ? block.source : withDefinitions(block.source, definitions);
  const weight = weigh(source);
  if (weight <= MAX_BLOCK_WEIGHT) return { source, weight };
  const lifted = liftTables(block.source);
  if (lifted) {
    const source = withDefinitions(lifted.source, definitions);
    const weight = weigh(source) + TABLE_WEIGHT * lifted.tables.size;
    const above = source.split('\n').length - lifted.source.split('\n').length;
    const tables = new Map(Array.from(lifted.tables, ([line, table]) => [line + above, table]));
    if (weight <= MAX_BLOCK_WEIGHT) return { source, weight, tables };
  }
  return { source: null, weight: Math.min(source.length, MAX_PARSED_LENGTH) / CHARACTERS_PER_MARK };
}

/** Whether these blocks may go to the parser as one `source`. */
export function fitsOneBlock(source: string, blocks: Block[], budget: number): boolean {
  const diagrams = blocks.filter((block) => block.kind === 'code' && isDiagram(block.text, block.language));
  return weigh(source) + diagrams.length * DIAGRAM_WEIGHT + MIN_BLOCK_WEIGHT <= Math.min(budget, MAX_BLOCK_WEIGHT);
}

export function pricedBlock(block: Block, definitions: Priced['definitions']): Priced {
  const cached = prices.get(block);
  if (cached?.definitions === definitions) return cached;
  const priced = { definitions, ...price(block, definitions) };
  prices.set(block, priced);
  return priced;
}

export interface DrawPlan {
  /** For each group that is drawn, how many of its blocks. */
  counts: number[];
  /** Where the budget ends and the rest is plain text; null when that isn't reached, or not yet. */
  plainFrom: number | null;
  /** The allowance that the drawn blocks use up; endless while others still wait. */
  used: number;
}

/** What of a text is drawn: the budget decides for good, the allowance for this frame. */
export function planDrawing(
  { groups }: MarkdownBlocks,
  definitions: Priced['definitions'],
  { budget, allowance }: { budget: number; allowance: number },
): DrawPlan {
  const counts: number[] = [];
  let [spent, used] = [0, 0];
  for (const [index, { blocks }] of groups.entries()) {
    for (const block of blocks) {
      const weight = pricedBlock(block, definitions).weight + MIN_BLOCK_WEIGHT;
      spent += weight;
      if (spent > budget) return { counts, plainFrom: block.start, used };
      used += weight + BLOCK_SETUP;
      if (used > allowance && counts.length > 0) return { counts, plainFrom: null, used: Number.POSITIVE_INFINITY };
      counts[index] = (counts[index] ?? 0) + 1;
    }
  }
  return { counts, plainFrom: null, used };
}
