import { Bot, Coins, Lightbulb, ListChecks, type LucideIcon } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import type { SwarmSnapshot } from '../../../../common/swarms';
import { Label } from '../../../kit/label';
import { Progress } from '../../../kit/progress';
import { cn } from '../../../lib/cn';
import { formatUsd, ratioOf } from '../model/swarm-formats';
import { CARD, EstimatedHint, ShowMore } from '../model/swarm-marks';
import type { SwarmCounts } from './swarm-counts';

export function Mission({ goal, isOpen, onToggle }: { goal: string; isOpen: boolean; onToggle: () => void }) {
  const text = useRef<HTMLParagraphElement>(null);
  const [isCut, setCut] = useState(false);
  useLayoutEffect(() => {
    const box = text.current!;
    // Open, it shows all there is.
    const measure = () => !isOpen && setCut(box.scrollHeight > box.clientHeight + 1);
    measure();
    const observer = globalThis.ResizeObserver && new ResizeObserver(measure);
    observer?.observe(box);
    return () => observer?.disconnect();
  }, [isOpen]);
  return (
    <section className={cn(CARD, 'px-4 pt-2 pb-3')}>
      <div className="flex items-center justify-between">
        <h2>
          <Label>Mission</Label>
        </h2>
        {(isCut || isOpen) && <ShowMore isOpen={isOpen} onToggle={onToggle} />}
      </div>
      <p ref={text} className={cn('break-words whitespace-pre-wrap text-secondary', !isOpen && 'line-clamp-2')}>
        {goal}
      </p>
    </section>
  );
}

export function StatTiles({ snapshot: { swarm, agents }, counts }: { snapshot: SwarmSnapshot; counts: SwarmCounts }) {
  const share = (part: number, whole: number) => ({ ratio: ratioOf(part, whole), children: `${part} / ${whole}` });
  return (
    <div className="grid grid-cols-2 gap-3 @4xl:grid-cols-4">
      <StatTile label="Agents working" icon={Bot} {...share(counts.running, counts.agents)} />
      <StatTile label="Tasks done" icon={ListChecks} {...share(counts.tasksDone, counts.tasks)} />
      <StatTile label="Hypotheses critiqued" icon={Lightbulb} {...share(counts.critiqued, counts.hypotheses)} />
      <StatTile label="Spend" icon={Coins} ratio={ratioOf(swarm.spentUsd, swarm.budgetUsd)}>
        {formatUsd(swarm.spentUsd)}
        <EstimatedHint backends={agents.filter(({ spentUsd }) => spentUsd > 0).map(({ backend }) => backend)} />
        {!!swarm.tokensUsed && (
          <span className="ml-1 text-xs font-normal tracking-normal text-muted">
            {' '}
            {Math.round(swarm.tokensUsed / 1000)}k tokens
          </span>
        )}
      </StatTile>
    </div>
  );
}

function StatTile(props: { label: string; icon: LucideIcon; ratio: number; children: ReactNode }) {
  const { label, icon: Icon, ratio, children } = props;
  return (
    <div className={cn(CARD, 'px-4 py-3')}>
      <Label className="flex items-center justify-between">
        {label}
        <Icon size={14} strokeWidth={1.75} aria-hidden className="text-faint" />
      </Label>
      <p className="mt-1 mb-2 h-7 truncate text-2xl font-medium text-ink tabular-nums">{children}</p>
      <Progress label={label} value={ratio} tone="neutral" />
    </div>
  );
}
