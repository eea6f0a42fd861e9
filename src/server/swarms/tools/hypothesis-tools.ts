/*
 * Builds the tools by which agents propose hypotheses, criticise them, play them against each
 * other and settle their status. Ids given by an agent are looked up among the hypotheses of its
 * own swarm, and an unknown one is refused with a pointer to the list. The writing tools make
 * their refusals before the first insert or update, then store the record and add an event.
 * Critiques and matches are kept as records of their own, and the full view of one hypothesis
 * gathers them again by its id. Elo gives the order of the list, next to the pairs that should
 * still meet.
 */
import { z } from 'zod';
import { shorten } from '../../../common/shorten';
import { SWARM_HYPOTHESIS_STATUSES, SWARM_VERDICTS, type SwarmHypothesis } from '../../../common/swarms';
import { badInput, conflict, forbidden, notFound } from '../../core/failure';
import { handlesOf } from '../agent';
import { postAsAgent } from '../board';
import { hypothesisLine, quoted } from '../describe';
import { addSwarmEvent } from '../event';
import {
  critiquesOf,
  hypothesesOf,
  insertCritique,
  insertHypothesis,
  insertMatch,
  matchesOf,
  setHypothesisStatus,
} from '../hypothesis';
import { byElo, MAX_MATCHES_OF_PAIR, meetingsIn, pairsToPlay } from '../ranking';
import { type Caller, line, optionalText, readingTool, recordId, swarmTool, text, WORKER_ROLES } from './tool';

const hypothesisId = recordId('A hypothesis’s id, such as h2.');

/**
 * Reads the swarm's hypotheses anew on each call, so a second lookup after a write sees the new
 * values; record_match depends on that. Ids of another swarm aren't found, as only this swarm's
 * are searched.
 */
function knownHypothesis({ db, swarm }: Caller, wanted: string): SwarmHypothesis {
  const found = hypothesesOf(db, swarm.id).find(({ id }) => id === wanted);
  if (!found) throw notFound(`There is no hypothesis “${wanted}” in this swarm. hypothesis_list gives the ids.`);
  return found;
}

function inFull({ db, swarm }: Caller, hypothesis: SwarmHypothesis): string {
  const { id, authorAgentId, parentIds, claimMd, evidenceMd } = hypothesis;
  const handle = handlesOf(db, swarm.id);
  // The parts run from the headline through claim and evidence to critiques and matches. Missing
  // evidence leaves an empty part, which the filter below drops so that no blank section appears.
  // A match is listed whether this hypothesis won or lost it.
  const parts = [
    `${hypothesisLine(hypothesis)}\nBy ${handle(authorAgentId)}${parentIds.length > 0 ? `, improving ${parentIds.join(', ')}` : ''}`,
    `Claim:\n${quoted(claimMd)}`,
    evidenceMd && `Evidence:\n${quoted(evidenceMd)}`,
    ...critiquesOf(db, swarm.id)
      .filter((critique) => critique.hypothesisId === id)
      .map(
        ({ authorAgentId, verdict, score, bodyMd }) =>
          `Critique by ${handle(authorAgentId)}: ${verdict}, ${score} of 10\n${quoted(bodyMd)}`,
      ),
    ...matchesOf(db, swarm.id)
      .filter(({ winnerId, loserId }) => winnerId === id || loserId === id)
      .map(({ winnerId, loserId, reasonMd }) => `Match: ${winnerId} beat ${loserId}\n${quoted(reasonMd)}`),
  ];
  return parts.filter(Boolean).join('\n\n');
}

export const hypothesisTools = [
  readingTool({
    name: 'hypothesis_list',
    description: 'The hypotheses by Elo, and the pairs to play next; with id one with its evidence and critiques.',
    input: { id: hypothesisId.optional() },
    call(caller, { id }) {
      if (id) return inFull(caller, knownHypothesis(caller, id));
      const { db, swarm } = caller;
      const all = hypothesesOf(db, swarm.id);
      if (all.length === 0) return 'There are no hypotheses yet.';
      // The pairs are worked out from all the hypotheses and the matches so far, so the answer
      // changes after each recorded match. They stand above the list, where a ranker meets them
      // first.
      const pairs = pairsToPlay(all, matchesOf(db, swarm.id)).map(([a, b]) => `${a} vs ${b}`);
      const lines = byElo(all).map((each) => `${hypothesisLine(each)}\n${quoted(shorten(each.claimMd, 200))}`);
      return [`Pairs to play next: ${pairs.join(', ') || 'none'}`, ...lines].join('\n\n');
    },
  }),
  swarmTool({
    name: 'hypothesis_propose',
    roles: WORKER_ROLES,
    description: 'Proposes an answer to the goal, or to a part of it, that could be proved wrong.',
    input: {
      title: line('The claim in one line.'),
      claimMd: text('The claim, exact enough to be tested, and what would prove it wrong.'),
      evidenceMd: optionalText('What speaks for it, each point with its source or command.').optional(),
      parentIds: z
        .array(hypothesisId)
        .max(20)
        .optional()
        .describe('The hypotheses that this one improves or combines.'),
    },
    effect: 'adds',
    call(caller, { parentIds = [], ...content }) {
      const { db, swarm, agent } = caller;
      // Repeated parents are reduced to one, so h1, h1, h2 is stored as h1, h2. Each is looked up
      // before the insert, and a single unknown id stops the whole proposal.
      const parents = [...new Set(parentIds)].map((id) => knownHypothesis(caller, id).id);
      const id = insertHypothesis(db, swarm.id, { ...content, parentIds: parents, authorAgentId: agent.id });
      addSwarmEvent(db, swarm.id, 'hypothesis_proposed', `${id}: ${content.title}`, agent.id);
      return `Proposed ${id}: ${content.title}.`;
    },
  }),
  swarmTool({
    name: 'hypothesis_critique',
    roles: WORKER_ROLES,
    description: 'Gives a verdict and a score on somebody else’s hypothesis.',
    input: {
      hypothesisId,
      verdict: z.enum(SWARM_VERDICTS),
      score: z.number().min(0).max(10).describe('How well it stands: 0 is refuted, 5 open, 10 proved.'),
      bodyMd: text('What you checked, what you found, and what would change your verdict.'),
    },
    effect: 'adds',
    call(caller, critique) {
      const { db, swarm, agent } = caller;
      const { id, authorAgentId } = knownHypothesis(caller, critique.hypothesisId);
      // Nobody scores their own hypothesis. The refusal names the way that remains: a new
      // hypothesis with this one as its parent.
      if (authorAgentId === agent.id)
        throw forbidden(`${id} is your own. To correct it, propose a better one with parentIds ["${id}"].`);
      // The author is set after the spread and comes from the calling agent, not from the input.
      insertCritique(db, swarm.id, { ...critique, authorAgentId: agent.id });
      const verdict = `${id}: ${critique.verdict}, ${critique.score} of 10`;
      addSwarmEvent(db, swarm.id, 'critique', verdict, agent.id);
      return `Your critique is stored. ${verdict}.`;
    },
  }),
  swarmTool({
    name: 'record_match',
    roles: ['ranker'],
    description:
      'Records which of two hypotheses serves the goal better, and moves their Elo. Neither may be rejected, and a pair meets twice at most.',
    input: {
      winnerId: hypothesisId,
      loserId: hypothesisId,
      reasonMd: text('The best case for each, and what decided.'),
    },
    effect: 'adds',
    call(caller, match) {
      const { db, swarm, agent } = caller;
      const { winnerId, loserId } = match;
      const other = 'hypothesis_list names the pairs to play.';
      // The lookup also refuses ids that don't exist, so this line has to run before the
      // comparisons below. Its finding is only reported after the check for two equal ids, which
      // is the plainer mistake.
      const rejected = [winnerId, loserId].find((id) => knownHypothesis(caller, id).status === 'rejected');
      if (winnerId === loserId) throw badInput(`A match needs two different hypotheses. ${other}`);
      if (rejected) throw conflict(`${rejected} is rejected and plays no more. ${other}`);
      // The count is taken from the stored matches before the new one is inserted, so a pair that
      // has reached the limit leaves no further record and no change of Elo.
      if (meetingsIn(matchesOf(db, swarm.id))(winnerId, loserId) >= MAX_MATCHES_OF_PAIR)
        throw conflict(`These two have met twice. ${other}`);
      insertMatch(db, swarm.id, { ...match, judgeId: agent.id });
      // Both are looked up again after insertMatch, so the event and the answer show the ratings
      // as they stand after this match. Values read before the insert would be the old ones.
      const [winner, loser] = [winnerId, loserId].map((id) => `${id} (Elo ${knownHypothesis(caller, id).elo})`);
      addSwarmEvent(db, swarm.id, 'match', `${winner} beat ${loser}`, agent.id);
      return `${winner} beat ${loser}.`;
    },
  }),
  swarmTool({
    name: 'set_hypothesis_status',
    roles: ['orchestrator'],
    description: 'Promotes or rejects a hypothesis, or takes that back. The reason is posted in #decisions.',
    input: {
      hypothesisId,
      status: z.enum(SWARM_HYPOTHESIS_STATUSES),
      reasonMd: text('The evidence, critiques and matches that decided.'),
    },
    effect: 'sets',
    call(caller, { hypothesisId, status, reasonMd }) {
      const { db, swarm, agent } = caller;
      const { id, title, status: before, critiques } = knownHypothesis(caller, hypothesisId);
      // Setting the status that it already has is no error, but it makes no second post or event.
      if (before === status) return `${id} is ${status} already.`;
      setHypothesisStatus(db, swarm.id, id, status);
      // This calls postAsAgent directly and so skips the limit of posts per cycle that the board
      // tools check. A decision can be recorded even when that limit is used up.
      postAsAgent(db, agent, {
        channel: 'decisions',
        kind: 'decision',
        bodyMd: `**${title}** is ${status}.\n\n${reasonMd}`,
        refs: [id],
      });
      addSwarmEvent(db, swarm.id, `hypothesis_${status}`, `${id}: ${title}`, agent.id);
      // The promotion takes effect even without a critique; the answer only warns that one is
      // still needed. The number of critiques was read before the change, which doesn't affect it.
      return `${id} is ${status}.${status === 'promoted' && !critiques ? ' It needs a critique before the swarm can finish.' : ''}`;
    },
  }),
];
