/*
 * Renders the mission text and the strip of four figures with their bars. Mission finds out by
 * measuring whether its two-line clamp hides text, while the parent holds whether it is open.
 * SwarmStats turns the counts and the spend into a ratio and a text for each Stat, which does the
 * layout.
 */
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
  // Keeps the last result measured while closed. The toggle also shows when isOpen is set, so an
  // opened mission can be closed again whatever was measured.
  const [isCut, setCut] = useState(false);
  // A layout effect measures before the browser paints, so the toggle doesn't pop in a frame
  // later. It runs again with isOpen because measure holds on to the value it was created with.
  useLayoutEffect(() => {
    const box = text.current!;
    // Open, it shows all there is.
    const measure = () => !isOpen && setCut(box.scrollHeight > box.clientHeight + 1);
    measure();
    // Catches a change of width that wraps the text differently. Where ResizeObserver doesn't
    // exist, the measurement above has to do until isOpen changes.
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

export function SwarmStats({ snapshot: { swarm, agents }, counts }: { snapshot: SwarmSnapshot; counts: SwarmCounts }) {
  // Spread into a Stat, this fills both its bar and its text: share(3, 8) gives 0.375 and "3 / 8".
  // With nothing to count, ratioOf returns 0 rather than dividing by zero, so the bar is empty
  // beside "0 / 0".
  const share = (part: number, whole: number) => ({ ratio: ratioOf(part, whole), children: `${part} / ${whole}` });
  return (
    <div className={cn(CARD, 'flex gap-3 overflow-hidden px-3 py-2 @3xl:gap-6 @3xl:px-4')}>
      <Stat label="Agents working" icon={Bot} {...share(counts.running, counts.agents)} />
      <Stat label="Tasks done" icon={ListChecks} {...share(counts.tasksDone, counts.tasks)} />
      <Stat label="Hypotheses critiqued" icon={Lightbulb} {...share(counts.critiqued, counts.hypotheses)} />
      <Stat label="Spend" icon={Coins} ratio={ratioOf(swarm.spentUsd, swarm.budgetUsd)}>
        {formatUsd(swarm.spentUsd)}
        <EstimatedHint backends={agents.filter(({ spentUsd }) => spentUsd > 0).map(({ backend }) => backend)} />
        {!!swarm.tokensUsed && (
          <span className="ml-1 text-xs font-normal text-muted"> {Math.round(swarm.tokensUsed / 1000)}k tokens</span>
        )}
      </Stat>
    </div>
  );
}

function Stat(props: { label: string; icon: LucideIcon; ratio: number; children: ReactNode }) {
  const { label, icon: Icon, ratio, children } = props;
  return (
    // In a narrow window the last one gives way, where the tokens stand.
    <div className="shrink-0 grow last:min-w-0 last:shrink @3xl:basis-0">
      <Label className="whitespace-nowrap">{label}</Label>
      <p className="truncate text-md font-medium text-ink tabular-nums">
        <Icon size={14} className="mr-1.5 inline align-[-2px] text-faint" />
        {children}
      </p>
      <Progress label={label} value={ratio} tone="neutral" className="mt-1" />
    </div>
  );
}
