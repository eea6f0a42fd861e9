/*
 * Finds out which vendor made a model, or which vendor's mark an agent tool wears, and draws that
 * mark. The SVG sources are cut down to one path each when the module loads. Text from an id and a
 * name goes through an ordered list of patterns, while tool names go through a fixed table. Both
 * end in a ModelProvider, which the component turns into a path and a fill, or into a robot icon
 * when it is unknown.
 */
import claude from '@lobehub/icons-static-svg/icons/claude.svg?raw';
import codex from '@lobehub/icons-static-svg/icons/codex.svg?raw';
import cursor from '@lobehub/icons-static-svg/icons/cursor.svg?raw';
import deepseek from '@lobehub/icons-static-svg/icons/deepseek.svg?raw';
import gemini from '@lobehub/icons-static-svg/icons/gemini.svg?raw';
import grok from '@lobehub/icons-static-svg/icons/grok.svg?raw';
import moonshot from '@lobehub/icons-static-svg/icons/moonshot.svg?raw';
import openai from '@lobehub/icons-static-svg/icons/openai.svg?raw';
import opencode from '@lobehub/icons-static-svg/icons/opencode.svg?raw';
import zhipu from '@lobehub/icons-static-svg/icons/zhipu.svg?raw';
import { Bot } from 'lucide-react';
import { type AgentBackendKind, isAgentBackend } from '../../../common/agent-tools';
import { cn } from '../../lib/cn';

/**
 * Takes the first path only. The space before the d keeps attributes such as id="…" from matching.
 * A file without such an attribute throws here, while the module loads.
 */
const outline = (svg: string) => / d="([^"]*)"/.exec(svg)![1]!;

/** Vendors whose mark is black or white wear the colour of the text. */
const MARKS = {
  claude: { path: outline(claude), fill: '#D97757' },
  codex: { path: outline(codex), fill: 'currentColor' },
  openai: { path: outline(openai), fill: 'currentColor' },
  gemini: { path: outline(gemini), fill: '#3186FF' },
  deepseek: { path: outline(deepseek), fill: '#4D6BFE' },
  opencode: { path: outline(opencode), fill: 'currentColor' },
  grok: { path: outline(grok), fill: 'currentColor' },
  moonshot: { path: outline(moonshot), fill: 'currentColor' },
  zhipu: { path: outline(zhipu), fill: '#3859FF' },
  cursor: { path: outline(cursor), fill: 'currentColor' },
};

/**
 * 'unknown' has no entry in MARKS, so it must be ruled out before the table is read.
 */
export type ModelProvider = keyof typeof MARKS | 'unknown';

/** Tried in this order on "id label" in lower case: some models name two vendors. */
const PROVIDERS: [ModelProvider, RegExp][] = [
  ['claude', /claude|anthropic|sonnet|opus|haiku|fable/],
  ['codex', /codex/],
  ['openai', /\bgpt\b|openai|\bo[1-9]\b|^o\d/],
  ['gemini', /gemini|google/],
  ['deepseek', /deepseek/],
  // The models that the workspace itself provides run in this tool.
  ['opencode', /\bnuvra\b/],
  ['grok', /grok|\bxai\b/],
  ['moonshot', /kimi|moonshot/],
  ['zhipu', /\bglm\b|zhipu|chatglm|zai|^glm[-_]/],
  ['cursor', /cursor|composer|^auto /],
];

/** Who made a model, by its id and the name that people see. */
export function resolveModelProvider(id: string, label = ''): ModelProvider {
  // The space stays even when the label is empty: "auto" becomes "auto ", which /^auto / accepts,
  // while "automatic " fails. Line starts in the patterns refer to the id, as it comes first.
  const text = `${id} ${label}`.toLowerCase();
  return PROVIDERS.find(([, pattern]) => pattern.test(text))?.[0] ?? 'unknown';
}

/**
 * Being a full Record, it stops compiling when a new kind of backend has no mark.
 */
const TOOL_MARKS: Record<AgentBackendKind, ModelProvider> = {
  cursor: 'cursor',
  'claude-code': 'claude',
  codex: 'codex',
  opencode: 'opencode',
};

export const resolveAgentBackendProvider = (backend: string | null | undefined): ModelProvider =>
  isAgentBackend(backend) ? TOOL_MARKS[backend] : 'unknown';

interface Props {
  id?: string;
  name?: string;
  /** Known already; otherwise the id and the name tell. */
  provider?: ModelProvider;
  size?: number;
  className?: string;
}

export function ModelProviderLogo({ id = '', name = '', provider = 'unknown', size = 14, className }: Props) {
  // An explicit 'unknown' is treated like a missing provider, so the id and name still get their
  // chance.
  const known = provider === 'unknown' ? resolveModelProvider(id, name) : provider;
  if (known === 'unknown') return <Bot size={size} className={cn('shrink-0', className)} />;
  const { path, fill } = MARKS[known];
  return (
    <svg
      aria-hidden
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill={fill}
      fillRule="evenodd"
      clipRule="evenodd"
      className={cn('shrink-0', className)}
    >
      <path d={path} />
    </svg>
  );
}
