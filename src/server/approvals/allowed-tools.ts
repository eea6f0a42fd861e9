import type { CallRoute } from '../../common/integrations';
import type { Database } from '../core/database';

/** A tool of an outside service. Another connection may have one of the same name, also later. */
export interface OutsideTool {
  connectionId: string;
  /** What its own server calls it. */
  tool: string;
  route: CallRoute;
  /** Through whose own or borrowed account it goes; absent for the team's. */
  accountId?: string;
}

type AllowedTool = string | Pick<OutsideTool, 'connectionId' | 'tool' | 'accountId'>;

/** By which a tool is allowed: a yes for an outside one holds for its connection alone, and for one person's use of it. */
const allowanceOf = (tool: AllowedTool) =>
  typeof tool === 'string' ? tool : [tool.connectionId, tool.accountId, tool.tool].filter(Boolean).join('/');

export const isAllowedForSession = (db: Database, roomId: string, tool: AllowedTool) =>
  db
    .prepare<string[], unknown>('SELECT 1 FROM allowed_tools WHERE room_id = ? AND tool_name = ?')
    .get(roomId, allowanceOf(tool)) !== undefined;

export const allowForSession = (db: Database, roomId: string, tool: AllowedTool) =>
  db.prepare('INSERT OR IGNORE INTO allowed_tools (room_id, tool_name) VALUES (?, ?)').run(roomId, allowanceOf(tool));

/** Takes back whatever was allowed of a connection, in all rooms. */
export const forgetAllowedOf = (db: Database, connectionId: string) =>
  db.prepare("DELETE FROM allowed_tools WHERE tool_name GLOB ? || '/*'").run(connectionId);

/** What was allowed "for this session" ends with it, and with its approval mode. */
export const forgetAllowedTools = (db: Database, roomId: string) =>
  db.prepare('DELETE FROM allowed_tools WHERE room_id = ?').run(roomId);
