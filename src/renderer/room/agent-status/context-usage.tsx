import { Gauge } from 'lucide-react';
import type { AgentUsage } from '../../../common/rooms';
import { Tooltip } from '../../kit/tooltip';
import { formatTokenCount } from '../../lib/format-token-count';

/** What fills an agent's context window, in words; null before its first run. */
export function contextUsage(usage?: AgentUsage): { label: string; details: string } | null {
  if (!usage) return null;
  const { inputTokens, outputTokens, cacheReadTokens, cacheWriteTokens, contextTokens, contextWindowTokens } = usage;
  const cached = cacheReadTokens + cacheWriteTokens;
  const tokens = contextTokens ?? inputTokens + cached;
  if (!Number.isFinite(tokens) || tokens <= 0) return null;

  const held = formatTokenCount(tokens);
  const parts = [`in ${formatTokenCount(inputTokens)}`, `cache ${formatTokenCount(cached)}`];
  parts.push(`out ${formatTokenCount(outputTokens)}`);
  if (!contextWindowTokens)
    return { label: `${held} context`, details: [`Context ${held} tokens`, ...parts].join(' · ') };

  const size = formatTokenCount(contextWindowTokens);
  const percent = Math.min(100, Math.round((tokens * 100) / contextWindowTokens));
  return {
    label: `${held} / ${size} · ${percent}%`,
    details: [`Context ${held} tokens`, `of ${size}`, ...parts].join(' · '),
  };
}

/** How full the agent's context window is. */
export function ContextUsage({ usage }: { usage?: AgentUsage }) {
  const shown = contextUsage(usage);
  if (!shown) return null;
  return (
    <Tooltip label={shown.details} side="top">
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the focus shows the details */}
      <span tabIndex={0} className="flex shrink-0 items-center gap-1.5 rounded-xs tabular-nums">
        <Gauge size={14} />
        {shown.label}
      </span>
    </Tooltip>
  );
}
