/*
 * Ranks a swarm's hypotheses and shows them as rows that open to the claim, the evidence and the
 * critiques received. Ranking turns the given list into entries with a place, and the place then
 * drives the number, the trophy and the rounded ends of the list. One row is open at a time,
 * tracked by id. Details are looked up from the full lists only for that open row.
 */
import { Lightbulb, Trophy } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { SwarmAgent, SwarmCritique, SwarmHypothesis } from '../../../../common/swarms';
import { Markdown } from '../../../content/markdown/markdown';
import { Badge } from '../../../kit/badge';
import { cardRowClass } from '../../../kit/card-row';
import { ChevronIcon } from '../../../kit/chevron-icon';
import { EmptyHint } from '../../../kit/empty-hint';
import { PageRows } from '../../../kit/page-rows';
import { cn } from '../../../lib/cn';
import { counted } from '../../../lib/counted';
import { labelFor } from '../model/swarm-formats';
import { Titled } from '../model/swarm-marks';
import { TONE_TEXT } from '../model/swarm-meta';

/**
 * Has an entry for each verdict a critique can carry; a new verdict needs its tone added here.
 */
const VERDICT_TONE = { support: TONE_TEXT.success, refute: TONE_TEXT.danger, needs_evidence: TONE_TEXT.warning };
/**
 * Suits a closed row, whose button is 56px high. An open one is much taller, so this can't be
 * taken as the height of each row.
 */
const ROW_HEIGHT = 57;

interface Ranked {
  hypothesis: SwarmHypothesis;
  /**
   * Counted from 1 over the whole list, rejected entries included.
   */
  place: number;
}

const rankedId = ({ hypothesis }: Ranked) => hypothesis.id;
const isRejected = ({ status }: SwarmHypothesis) => status === 'rejected';

/**
 * Rejected ones go last whatever their rating, and within each group the higher rating leads. With
 * 1200 rejected, 1100 and 1150 proposed, the order is 1150, 1100, 1200 with places 1, 2, 3. The
 * sort works on a copy, so the prop isn't reordered.
 */
const rank = (hypotheses: SwarmHypothesis[]): Ranked[] =>
  hypotheses
    .toSorted((a, b) => Number(isRejected(a)) - Number(isRejected(b)) || b.elo - a.elo)
    .map((hypothesis, index) => ({ hypothesis, place: index + 1 }));

interface Props {
  hypotheses: SwarmHypothesis[];
  critiques: SwarmCritique[];
  agents: SwarmAgent[];
}

export function SwarmHypotheses(props: Props) {
  const { hypotheses, agents } = props;
  // An id and not a place, so the same hypothesis stays open when new ratings move it up or down.
  // Opening another replaces the id and so closes the first.
  const [openId, setOpenId] = useState<string | null>(null);
  const ranked = useMemo(() => rank(hypotheses), [hypotheses]);
  if (ranked.length === 0) return <EmptyHint icon={Lightbulb} title="No hypotheses" />;
  // The place doubles as the position in the list: 1 is the first row and ranked.length the last.
  // The details get all the props, since they search the complete list for parents and critiques.
  return (
    <PageRows rows={ranked} rowKey={rankedId} rowHeight={ROW_HEIGHT}>
      {({ hypothesis, place }) => {
        const isOpen = hypothesis.id === openId;
        return (
          <div className={cardRowClass(place === 1, place === ranked.length)}>
            <HypothesisRow
              hypothesis={hypothesis}
              place={place}
              author={labelFor(agents, hypothesis.authorAgentId)}
              isOpen={isOpen}
              onToggle={() => setOpenId(isOpen ? null : hypothesis.id)}
            />
            {isOpen && <HypothesisDetails hypothesis={hypothesis} {...props} />}
          </div>
        );
      }}
    </PageRows>
  );
}

interface RowProps extends Ranked {
  author: string;
  isOpen: boolean;
  onToggle: () => void;
}

function HypothesisRow({ hypothesis, place, author, isOpen, onToggle }: RowProps) {
  const { title, status, critiques, wins, matches, elo } = hypothesis;
  // The first place gets a trophy in place of the chevron, unless it is rejected, which happens
  // when all of them are. The status is left out while it is still proposed; promoted is drawn as
  // a success and any other status as danger. The rating is rounded for display only, so 1200.4
  // and 1199.8 both read 1200 yet still rank in that order.
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className={cn(
        'flex h-14 w-full items-center gap-3 px-4 text-left transition-colors duration-(--time-hover) -outline-offset-2 hover:bg-control/50',
        isRejected(hypothesis) && 'dimmed',
      )}
    >
      <span className="min-w-4 text-right text-sm text-faint tabular-nums">{place}</span>
      {place === 1 && !isRejected(hypothesis) ? (
        <Trophy size={14} aria-label="Leading" className="text-warning" />
      ) : (
        <ChevronIcon expanded={isOpen} size={14} sideways className="text-muted" />
      )}
      <span className="min-w-0 flex-1">
        <span dir="auto" title={title} className="block truncate font-medium text-ink">
          {title}
        </span>
        <span className="block truncate text-sm text-muted">
          {author} · {counted(critiques, 'critique')} · {wins}/{matches} wins
          {status !== 'proposed' && (
            <>
              {' · '}
              <span className={status === 'promoted' ? TONE_TEXT.success : TONE_TEXT.danger}>{status}</span>
            </>
          )}
        </span>
      </span>
      <Badge title="Elo rating" className="text-secondary tabular-nums">
        {Math.round(elo)}
      </Badge>
    </button>
  );
}

function HypothesisDetails({ hypothesis, hypotheses, critiques, agents }: Props & { hypothesis: SwarmHypothesis }) {
  // A parent id that isn't in the list gives an empty array, which flatMap dissolves, so it leaves
  // no gap or blank title. With two parents and one of them not found, a single title remains and
  // no separator is drawn.
  const parents = hypothesis.parentIds.flatMap((id) => hypotheses.find((other) => other.id === id)?.title ?? []);
  // Matched by hypothesis id in the order given. This list decides whether the section appears,
  // while the count in the closed row comes from the hypothesis itself.
  const received = critiques.filter(({ hypothesisId }) => hypothesisId === hypothesis.id);
  // Claim is always shown, whereas parents, evidence and critiques appear only if there are some.
  // A verdict is made readable by replacing its first underscore, which is enough for
  // "needs_evidence".
  return (
    <div className="flex flex-col gap-4 border-t border-line p-4 @3xl:pl-17.5">
      {parents.length > 0 && <p className="text-sm text-muted">Evolved from: {parents.join(' · ')}</p>}
      <Titled title="Claim">
        <Markdown byAgent content={hypothesis.claimMd} />
      </Titled>
      {hypothesis.evidenceMd && (
        <Titled title="Evidence">
          <Markdown byAgent content={hypothesis.evidenceMd} />
        </Titled>
      )}
      {received.length > 0 && (
        <Titled title="Critiques">
          {received.map(({ id, verdict, score, authorAgentId, bodyMd }) => (
            <div key={id} className="rounded-md bg-sunken px-3 py-2.5">
              <p className="mb-1 text-sm text-muted">
                <span className={cn('font-medium', VERDICT_TONE[verdict])}>{verdict.replace('_', ' ')}</span> · {score}
                /10 · {labelFor(agents, authorAgentId)}
              </p>
              <Markdown byAgent content={bodyMd} />
            </div>
          ))}
        </Titled>
      )}
    </div>
  );
}
