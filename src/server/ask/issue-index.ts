import type { Database } from '../core/database';
import type { SearchIndex } from '../search/search-index';

export const issueIndex = (db: Database, orgId: string): SearchIndex => ({ db, table: 'issue_index', orgId });
