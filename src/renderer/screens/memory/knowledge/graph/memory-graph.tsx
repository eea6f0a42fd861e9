/*
 * Fetches a workspace's memory graph, has a worker place its nodes, and shows the drawing with a
 * legend, a proposals toggle and a detail view. loadGraph chains the fetch and the layout, so the
 * component gets the graph and its positions together or an error. A click on a node stores an id
 * in openId, which is what the detail view opens.
 */
import { LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import type { MemoryGraphData } from '../../../../../common/memory';
import { fetchGraph } from '../../../../api/memories';
import { EmptyHint } from '../../../../kit/empty-hint';
import { Panel } from '../../../../kit/panel';
import { Toggle } from '../../../../kit/toggle';
import { workerQuestions } from '../../../../lib/ask-worker';
import { useRefreshed } from '../../../../lib/use-refreshed';
import { ListError } from '../../../../widgets/memory/list-error';
import { KIND_META } from '../../../../widgets/memory/memory-badges';
import { MemoryDetail } from '../../../../widgets/memory/memory-detail';
import { RefreshButton } from '../refresh-button';
import { GraphDrawing } from './graph-drawing';
import type { Point } from './layout';

/**
 * The worker is built inside a callback, so workerQuestions decides when to start it. Keep the URL
 * and the Worker constructor in one expression, as bundlers look for that form to emit the
 * worker's file.
 */
const layOut = workerQuestions<MemoryGraphData, Map<string, Point>>(
  () => new Worker(new URL('./layout.worker.ts', import.meta.url), { type: 'module' }),
  30_000,
);

/**
 * The layout needs the fetched nodes, so the two steps run one after the other.
 */
async function loadGraph(orgId: string, proposed: boolean) {
  const graph = await fetchGraph(orgId, { proposed });
  // A failed layout is replaced by a message fit for the screen, while a failed fetch keeps its
  // own error because the catch covers the layout alone.
  const positions = await layOut(graph).catch(() => Promise.reject(new Error('Failed to load graph')));
  // Scope nodes are drawn but are not memories: of 12 nodes with 3 scopes, count is 9. The caption
  // then reads "9 of 40" if the graph's total is 40, and plain "9" if the total is no larger.
  return { graph, positions, count: graph.nodes.filter(({ kind }) => kind !== 'scope').length };
}

/** The workspace's memories as dots around their scopes. */
export function MemoryGraph({ orgId, refreshKey }: { orgId: string; refreshKey: number }) {
  const [proposed, setProposed] = useState(false);
  const [openId, setOpenId] = useState<string | null>(null);
  // The key joins both inputs, so flipping the toggle turns "false 3" into "true 3" and a new
  // refreshKey turns it into "false 4".
  const view = useRefreshed(orgId, () => loadGraph(orgId, proposed), `${proposed} ${refreshKey}`);
  const { data } = view;
  return (
    <div>
      <div className="mb-3 flex flex-wrap items-center justify-between gap-x-4 gap-y-1 text-sm text-muted">
        <ul className="flex flex-wrap gap-x-3 gap-y-1 *:flex *:items-center *:gap-1.5">
          {Object.values(KIND_META).map(({ label, color }) => (
            <li key={label}>
              <span aria-hidden className="size-2 rounded-full" style={{ background: color }} />
              {label}
            </li>
          ))}
          <li>
            <span aria-hidden className="size-2.5 rounded-full border-[1.5px] border-muted" />
            Scope
          </li>
        </ul>
        <div className="flex items-center gap-2">
          Include proposals
          <Toggle label="Include proposals" checked={proposed} onChange={setProposed} />
          <RefreshButton list={view} />
        </div>
      </div>
      <ListError list={view} />
      {view.loading && (
        <Panel className="flex h-105 animate-late items-center justify-center text-muted">
          <LoaderCircle size={16} aria-label="Loading" className="animate-spin" />
        </Panel>
      )}
      {data?.count === 0 && <EmptyHint title="No memories" />}
      {data && data.count > 0 && (
        <Panel className="overflow-hidden">
          <GraphDrawing graph={data.graph} positions={data.positions} onOpen={setOpenId} />
          <p className="border-t border-line px-4 py-2 text-xs text-muted">
            {data.graph.total > data.count ? `${data.count} of ${data.graph.total}` : data.count} memories · purple
            arrows = supersedes · green = evidence · dashed = same repository · click a node for detail
          </p>
        </Panel>
      )}
      <MemoryDetail orgId={orgId} memoryId={openId} onOpen={setOpenId} onClose={() => setOpenId(null)} />
    </div>
  );
}
