import { fullToolName } from '../../common/integrations';
import type { HeldCall, ToolHub } from '../agent-tools/hub';
import type { ToolCaller } from '../agent-tools/tools';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';
import { perServer } from '../core/per-server';
import { roomById } from '../rooms/room';
import { purposeOf } from '../runs/automation-terms';
import { hasOwnOrders } from '../runs/orders';
import type { RunOriginName, RunRow } from '../runs/run';
import { callOutsideTool, type OutsideCaller, recordCall } from './call';
import { inputSchemaOf } from './connection-tool';
import { resolveTools } from './grants';

export type OriginRules = Pick<OutsideCaller, 'place' | 'writes' | 'providers'>;

/** What the features that start runs say about their use of outside tools. Asked at every call. */
export const originRules = perServer(() => new Map<RunOriginName, (run: RunRow) => OriginRules>());

/** The workspace's connections, as `plove_hub` offers them to runs. */
export function connectionHub(ctx: ServerContext): ToolHub {
  const { db } = ctx;

  const outsideCaller = ({ orgId, personId, roomId, run }: ToolCaller): OutsideCaller => ({
    orgId,
    personId,
    roomId: roomById(db, roomId)?.id,
    run,
    teamOnly: run && !hasOwnOrders(db, run),
    ...(run && originRules(ctx).get(purposeOf(run))?.(run)),
  });

  function recordUnsent(from: ToolCaller, { provider, tool, connectionId }: HeldCall, error: string): void {
    const [caller, name] = [outsideCaller(from), fullToolName(provider, tool)];
    const [found] = resolveTools(db, { ...caller, connectionId }, name);
    recordCall(ctx, caller, name, found, 'blocked', { error, wasHeld: true });
  }

  return {
    toolsFor: (caller) =>
      resolveTools(db, outsideCaller(caller))
        .filter(({ refusal }) => !refusal)
        .map(({ name, connection, tool }) => ({
          name,
          provider: connection.provider,
          service: connection.label,
          description: tool.description,
          inputSchema: () => inputSchemaOf(db, connection.id, tool.name),
        })),
    call: (caller, name, args, signal) => callOutsideTool(ctx, outsideCaller(caller), name, args, { signal }),
    async sendHeld(caller, held, args, refusal) {
      if (refusal) {
        recordUnsent(caller, held, refusal);
        throw conflict(refusal);
      }
      const name = fullToolName(held.provider, held.tool);
      const { connectionId: approvedFor, isUnheard } = held;
      return callOutsideTool(ctx, outsideCaller(caller), name, args, { approvedFor, isUnheard });
    },
    onDiscard: recordUnsent,
  };
}
