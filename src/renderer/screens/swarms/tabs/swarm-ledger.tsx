/*
 * Shows a swarm's ledger: a progress check where there is one, four Markdown sections and a footer
 * with the revision. SwarmLedger picks the sections off the ledger by field name and spreads
 * `ledger.progress` into ProgressCheck as props. Neither component holds state, so the screen
 * follows from the ledger passed in.
 */
import type { SwarmProgress, SwarmSnapshot } from '../../../../common/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Badge } from '../../../kit/badge';
import { EmptyHint } from '../../../kit/empty-hint';
import { Label } from '../../../kit/label';
import { cn } from '../../../lib/cn';
import { RelativeTime } from '../model/relative-time';
import { CARD, Titled } from '../model/swarm-marks';

/**
 * The order here is the order on screen. `as const` keeps each field a literal type, so
 * `ledger[field]` is checked against the ledger's own keys.
 */
const SECTIONS = [
  { title: 'Plan', field: 'planMd' },
  { title: 'Verified facts', field: 'factsMd' },
  { title: 'Educated guesses', field: 'guessesMd' },
  { title: 'Open questions', field: 'openQuestionsMd' },
] as const;

export function SwarmLedger({ ledger }: Pick<SwarmSnapshot, 'ledger'>) {
  // A null ledger and one at revision 0 both end here, so the code below can rely on a ledger that
  // has been written.
  if (!ledger?.revision) {
    return (
      <EmptyHint
        icon={null}
        title="The orchestrator writes its task ledger — facts, guesses, plan, open questions — on its first cycle."
      />
    );
  }
  return (
    <div className="flex flex-col gap-3">
      {ledger.progress && <ProgressCheck {...ledger.progress} />}
      <div className="grid grid-cols-1 gap-3 @3xl:grid-cols-2">
        {SECTIONS.map(({ title, field }) => (
          <Titled key={field} title={title} className={cn(CARD, 'p-4')}>
            {ledger[field] ? <Markdown byAgent content={ledger[field]} /> : <p className="text-faint">—</p>}
          </Titled>
        ))}
      </div>
      <p className="text-right text-xs text-faint">
        Revision {ledger.revision} · updated <RelativeTime time={ledger.updatedAt} />
      </p>
    </div>
  );
}

/**
 * The first badge always shows one of two states, while the others are independent of it: a check
 * can be stalled and looping at once.
 */
function ProgressCheck({ isProgressBeingMade, isInLoop, isRequestSatisfied, nextFocus, reason }: SwarmProgress) {
  return (
    <section className={cn(CARD, 'px-4 py-3 break-words')}>
      <div className="mb-1.5 flex flex-wrap items-center gap-2">
        <Label>Latest progress check</Label>
        {isProgressBeingMade ? <Badge tone="success">progressing</Badge> : <Badge tone="danger">stalled</Badge>}
        {isInLoop && <Badge tone="warning">looping</Badge>}
        {isRequestSatisfied && <Badge tone="success">goal satisfied</Badge>}
      </div>
      <p className="text-ink">Next: {nextFocus}</p>
      {reason && <p className="text-sm text-muted">{reason}</p>}
    </section>
  );
}
