import type { AskDigest } from '../../common/ask';
import type { ServerContext } from '../core/app';
import { grouped } from '../core/grouped';
import { readerOf } from '../memory/reader';
import type { Asker } from './question-log';
import { reachOf } from './reach';
import { countsIn, recordsIn } from './records';
import { DAY_MS, lastMs, type Span } from './time-span';
import { shownTitle, waitingFor } from './waiting';

const MAX_ITEMS = 12;

/** The last day, or the last week when that day holds nothing, and what waits for the reader. */
export async function digestFor(ctx: ServerContext, asker: Asker): Promise<AskDigest> {
  const { db } = ctx;
  const reach = reachOf(db, asker);
  const recordsOf = (span: Span) => recordsIn(db, reach, { span, limit: MAX_ITEMS });
  const ofDay = await recordsOf(lastMs(DAY_MS));
  const [period, span] = ofDay.length > 0 ? ['Last 24 hours', lastMs(DAY_MS)] : ['Last 7 days', lastMs(7 * DAY_MS)];
  const records = ofDay.length > 0 ? ofDay : await recordsOf(span);
  const counts = await countsIn(db, reach, span);
  // Nobody else reads it and no model writes it, so what waits in a private room counts whatever the settings say.
  const waiting = waitingFor(ctx, readerOf(db, asker.orgId, asker.personId));
  const sentences = [
    counts.length > 0 && `${new Intl.ListFormat('en-GB').format(counts)}.`,
    waiting.length > 0 && `${waiting.length} ${waiting.length === 1 ? 'thing needs' : 'things need'} you.`,
  ];
  return {
    summary: sentences.filter(Boolean).join(' '),
    period,
    highlights: grouped(records, ({ title, href }) => `${href.split('?message')[0]} ${title}`)
      .map(([, same]) => same[0]!)
      .slice(0, MAX_ITEMS)
      .map(({ label, title, href }) => ({ label, title, href })),
    needsYou: waiting
      .slice(0, MAX_ITEMS)
      .map((each) => ({ label: each.label, title: shownTitle(each), href: each.href })),
  };
}
