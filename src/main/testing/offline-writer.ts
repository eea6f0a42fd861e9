/** A host that does nothing but write messages to the cache, and says which ones are stored. */
import { offlineCache } from '../offline/cache';
import { offlineDatabase } from '../offline/database';

const [path, first] = process.argv.slice(2);
const cache = offlineCache(offlineDatabase(path!));
// A session keeps its newest 1,000 messages only, so a writer that is stopped late goes on in another one.
for (let batch = Number(first); ; batch++) {
  const messages = Array.from({ length: 20 }, (_, i) => ({
    id: `${batch}-${i}`,
    ts: batch,
    content: 'word '.repeat(i * 20),
  }));
  cache.upsertOfflineMessages('u', `r${Math.floor(batch / 40)}`, messages);
  process.stdout.write(`${batch}\n`);
}
