/** The lists of the team's work that a question asks for. */
import type { Found, Search, StepResult } from './found';
import { recordsIn, type WorkRecord } from './records';
import { OPEN_STATES, type State } from './states';
import { lastMs, WEEK_MS } from './time-span';
import { shownTitle, waitingFor } from './waiting';

const MAX = 40;

const foundOf = ({ id, label, title, text, href, at, who, place }: WorkRecord, heading: string): Found => ({
  kind: 'event',
  id,
  title,
  subtitle: [label, who].filter(Boolean).join(' · '),
  href,
  at,
  score: 1,
  text: text || title,
  heading,
  places: [place],
});

/** Each source has its list's `heading`. */
export async function listsFor({ ctx, reach, question, clock }: Search): Promise<StepResult> {
  const { lists, kind, people, time } = question;
  const states = { waiting: ['waiting', 'review'], failed: ['failed'], open: OPEN_STATES } satisfies Record<
    string,
    State[]
  >;
  const found = lists.map(async (list): Promise<Found[]> => {
    if (list === 'waiting' && people.some(({ id }) => id === reach.personId)) {
      return waitingFor(ctx, reach).map((each) => ({
        ...each,
        kind: 'event',
        title: shownTitle(each),
        subtitle: each.label,
        score: 1,
        text: shownTitle(each),
        heading: 'Waiting for you',
        places: [each.place],
      }));
    }
    const records = await recordsIn(ctx.db, reach, {
      kinds: kind && [kind],
      states: list === 'done' ? undefined : states[list],
      span: time ?? (list === 'done' ? lastMs(WEEK_MS, clock.now) : undefined),
      ...(people.length > 0 && { personIds: people.map(({ id }) => id) }),
      limit: MAX,
    });
    return records.map((record) =>
      foundOf(record, { waiting: 'Waiting', open: 'Open', failed: 'Failed', done: 'Finished' }[list]),
    );
  });
  const all = (await Promise.all(found)).flat();
  return { found: all, note: all.length === 0 && lists.length > 0 ? 'I found nothing of that.' : undefined };
}
