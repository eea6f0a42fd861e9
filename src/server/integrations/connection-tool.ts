import type { ConnectionTool } from '../../common/integrations';
import type { Database } from '../core/database';
import type { ListedTool } from './outside/session';
import { isWriteTool } from './tool-effect';

/** Screens show a description as a tooltip; agents get all of it. */
const MAX_SHOWN_DESCRIPTION = 400;

export interface ToolRow {
  name: string;
  remote_name: string;
  is_write: number;
  description: string;
}

const SELECT = 'SELECT name, remote_name, is_write, description FROM connection_tools WHERE connection_id = ?';

/** All tools of a connection in its server's order, or only the one of that name. */
export const toolsOf = (db: Database, connectionId: string, name?: string): ToolRow[] =>
  name === undefined
    ? db.prepare<string[], ToolRow>(`${SELECT} ORDER BY rowid`).all(connectionId)
    : db.prepare<string[], ToolRow>(`${SELECT} AND name = ?`).all(connectionId, name);

export const hasTools = (db: Database, connectionId: string) =>
  db.prepare('SELECT 1 FROM connection_tools WHERE connection_id = ? LIMIT 1').get(connectionId) !== undefined;

export const inputSchemaOf = (db: Database, connectionId: string, name: string): unknown =>
  JSON.parse(
    db
      .prepare<string[], string>('SELECT input_schema FROM connection_tools WHERE connection_id = ? AND name = ?')
      .pluck()
      .get(connectionId, name)!,
  );

export const toolRecords = (db: Database, connectionId: string): ConnectionTool[] =>
  toolsOf(db, connectionId).map(({ name, is_write, description }) => ({
    name,
    description: description.slice(0, MAX_SHOWN_DESCRIPTION) || undefined,
    write: is_write === 1,
  }));

/** Custom servers share one prefix, so a name that another has gets a number. A tool keeps the name that it was given. */
export function replaceTools(
  db: Database,
  { id, org_id, provider }: { id: string; org_id: string; provider: string },
  tools: ListedTool[],
): void {
  const given = new Map(toolsOf(db, id).map(({ name, remote_name }) => [remote_name, name]));
  const taken = new Set(
    db
      .prepare<string[], string>(
        `SELECT t.name FROM connection_tools t JOIN connections c ON c.id = t.connection_id
         WHERE c.org_id = ? AND c.provider = 'custom' AND c.provider = ?`,
      )
      .pluck()
      .all(org_id, provider),
  );
  function freeName(wanted: string): string {
    let name = wanted;
    for (let n = 2; taken.has(name); n++) name = `${wanted}_${n}`;
    taken.add(name);
    return name;
  }
  db.prepare('DELETE FROM connection_tools WHERE connection_id = ?').run(id);
  const insert = db.prepare(
    `INSERT INTO connection_tools (connection_id, name, remote_name, is_write, description, input_schema)
     VALUES (?, ?, ?, ?, ?, ?)`,
  );
  for (const { name, description, inputSchema, annotations } of tools) {
    const isWrite = isWriteTool(name, annotations.readOnlyHint);
    insert.run(id, given.get(name) ?? freeName(name), name, +isWrite, description, JSON.stringify(inputSchema));
  }
}
