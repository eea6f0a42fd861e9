import type { BrainAuditEntry, MemoryItem, MemoryReceipt } from '../../common/memory';
import type { Database } from '../core/database';
import { jsonPieces } from '../core/log-export';
import { auditPage } from './audit';
import { LISTED } from './memory';
import { type Reader, readableTags } from './reader';
import { listReceipts } from './receipt';
import { fullTag, IN_TAGS, type Tag } from './tags';

const PAGE = 200;

/** All that the person may read as one JSON text, in pieces. */
export async function* exportMemory(db: Database, reader: Reader): AsyncGenerator<string> {
  const { orgId } = reader;
  const tags = JSON.stringify(readableTags(db, reader));
  // The plus has SQLite walk the ids, which are in order, in place of sorting a scope for each page.
  const page = db.prepare<unknown[], { id: string; tag: Tag; title: string; content: string; listed: string }>(
    `SELECT id, tag, title, content, ${LISTED} AS listed FROM memories m
     WHERE +org_id = @orgId AND tag ${IN_TAGS} AND status <> 'deleted' AND id > @afterId ORDER BY id LIMIT ${PAGE}`,
  );
  const rowsAfter = (last?: { id: string }) => page.all({ orgId, tags, afterId: last?.id ?? '' });

  yield `{"orgId":${JSON.stringify(orgId)},"exportedAt":${Date.now()},"documents":`;
  yield* jsonPieces<{ id: string }>((last) =>
    rowsAfter(last).map(({ id, tag, title, content }) => ({ id, tag: fullTag(orgId, tag), title, content })),
  );
  yield ',"index":';
  yield* jsonPieces<MemoryItem>((last) => rowsAfter(last).map(({ listed }) => JSON.parse(listed)));
  yield ',"receipts":';
  yield* jsonPieces<MemoryReceipt>((last) => listReceipts(db, reader, { beforeId: last?.id, limit: PAGE }));
  yield ',"audit":';
  yield* jsonPieces<BrainAuditEntry>((last) => auditPage(db, reader, last));
  yield '}\n';
}
