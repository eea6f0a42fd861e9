import type { AskDigest } from '../../common/ask';
import { DAY_MS } from '../../common/durations';
import type { ServerContext } from '../core/app';
import { readerOf } from '../memory/reader';
import { countsOf, listsOf } from './lists';
import type { Asker } from './question-log';
import { reachOf } from './reach';
import { described, type Entry } from './records';
import { lastMs } from './time-span';
import { waitingFor } from './waiting';

const MAX_ITEMS = 12;
const itemOf = ({ label, title, href }: Entry) => ({ label, title, href });

/** The last day, or the last week when that day holds nothing, and what waits for the reader. */
export async function digestFor(ctx: ServerContext, asker: Asker): Promise<AskDigest> {
  const { db } = ctx;
  const newsOf = (ms: number) => listsOf(db, reachOf(db, asker), ['news'], { span: lastMs(ms) });
  const ofDay = await newsOf(DAY_MS);
  const isQuiet = ofDay.every(({ records }) => records.length === 0);
  const news = isQuiet ? await newsOf(7 * DAY_MS) : ofDay;
  const counts = countsOf(news);
  // Nobody else reads it and no model writes it, so what waits in a private room counts whatever the settings say.
  const waiting = waitingFor(ctx, readerOf(db, asker.orgId, asker.personId));
  const sentences = [
    counts.length > 0 && `${new Intl.ListFormat('en-GB').format(counts)}.`,
    waiting.length > 0 && `${waiting.length} ${waiting.length === 1 ? 'thing needs' : 'things need'} you.`,
  ];
  const latest = news.flatMap(({ records }) => records).slice(0, MAX_ITEMS);
  return {
    summary: sentences.filter(Boolean).join(' '),
    period: isQuiet ? 'Last 7 days' : 'Last 24 hours',
    highlights: described(db, latest).map(itemOf),
    needsYou: waiting.slice(0, MAX_ITEMS).map(itemOf),
  };
}
