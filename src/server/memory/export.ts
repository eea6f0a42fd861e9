import type { Database } from '../core/database';
import { eachAsJson, jsonPieces } from '../core/log-export';
import { auditPage } from './audit';
import { LISTED, type MemoryRow } from './memory';
import { type Reader, readableTags } from './reader';
import { listReceipts } from './receipt';
import { fullTag, IN_TAGS } from './tags';

const PAGE = 200;

/** All that the person may read as one JSON text, in pieces. */
export async function* exportMemory(db: Database, reader: Reader): AsyncGenerator<string> {
  const { orgId } = reader;
  const tags = JSON.stringify(readableTags(db, reader));
  // The plus has SQLite walk the ids, which are in order, in place of sorting the scopes for each page.
  const page = `FROM memories m WHERE +org_id = @orgId AND tag ${IN_TAGS} AND status <> 'deleted' AND id > @afterId
    ORDER BY id LIMIT ${PAGE}`;
  const documents = db.prepare<unknown[], Pick<MemoryRow, 'id' | 'tag' | 'title' | 'content'>>(
    `SELECT id, tag, title, content ${page}`,
  );
  const records = db.prepare<unknown[], string>(`SELECT ${LISTED} ${page}`).pluck();

  yield `{"orgId":${JSON.stringify(orgId)},"exportedAt":${Date.now()},"documents":`;
  yield* jsonPieces((afterId = '') =>
    eachAsJson(documents.all({ orgId, tags, afterId }).map((row) => ({ ...row, tag: fullTag(orgId, row.tag) }))),
  );
  yield ',"index":';
  yield* jsonPieces((afterId = '') => records.all({ orgId, tags, afterId }));
  yield ',"receipts":';
  yield* jsonPieces((beforeId) => eachAsJson(listReceipts(db, reader, { beforeId, limit: PAGE })));
  yield ',"audit":';
  yield* jsonPieces((beforeId) => eachAsJson(auditPage(db, reader, beforeId)));
  yield '}\n';
}
