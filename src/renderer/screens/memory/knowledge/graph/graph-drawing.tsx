/*
 * Draws the memory graph as one SVG from positions worked out elsewhere. The root element handles
 * hover and click for all nodes by reading the `data-node` attribute of the event's target. The
 * hovered id decides which nodes and edges stay bright, and that reaches the shapes as a plain
 * `lit` flag, so the memoized ones redraw only when their own flag changes. SVG paints in document
 * order, hence edges first, then nodes, scope labels and the tooltip. Label and tooltip sizes are
 * multiplied by the measured units per pixel.
 */
import { memo, type SVGProps, type SyntheticEvent, useCallback, useId, useMemo, useState } from 'react';
import type { MemoryGraphData, MemoryGraphEdge, MemoryGraphNode } from '../../../../../common/memory';
import { cut } from '../../../../../common/shorten';
import { kindMeta, scopeMeta } from '../../../../widgets/memory/memory-badges';
import { H, type Point, W } from './layout';

interface Props {
  graph: MemoryGraphData;
  /**
   * Must hold a point for every node of `graph`, since nodes are looked up without a check; only
   * edges tolerate a missing one.
   */
  positions: Map<string, Point>;
  onOpen: (memoryId: string) => void;
}

/**
 * Grows with the weight but is capped at 11: weight 3 gives 8, weight 20 gives 11.
 */
const radiusOf = ({ weight }: MemoryGraphNode) => 5 + Math.min(6, weight);

/** The hovered node and those at the other end of its edges. */
const litBy = (id: string, edges: MemoryGraphEdge[]) =>
  new Set([id, ...edges.flatMap(({ from, to }) => (from === id || to === id ? [from, to] : []))]);

/** How many units of the drawing a pixel takes, so that words stay legible where the drawing shrinks. */
function useUnitsPerPixel() {
  const [units, setUnits] = useState(1);
  // The empty dependency list keeps this ref stable; a new function on each render would make
  // React detach and observe again every time.
  const ref = useCallback((drawing: SVGSVGElement) => {
    // `a` is the horizontal scale in pixels per unit, so a drawing shown at half size has 0.5 and
    // yields 2 units per pixel. A missing matrix or a zero scale falls back to 1.
    const measure = () => setUnits(1 / (drawing.getScreenCTM?.()?.a || 1));
    measure();
    const sizes = globalThis.ResizeObserver && new ResizeObserver(measure);
    sizes?.observe(drawing);
    // React runs this cleanup when the element goes away.
    return () => sizes?.disconnect();
  }, []);
  return [units, ref] as const;
}

export const GraphDrawing = memo(function GraphDrawing({ graph, positions, onOpen }: Props) {
  const arrowId = useId();
  const [pixel, ref] = useUnitsPerPixel();
  const nodes = useMemo(() => new Map(graph.nodes.map((node) => [node.id, node])), [graph]);
  const [hoveredId, setHoveredId] = useState('');
  // Looked up in the current graph, so a remembered id whose node has since gone counts as no
  // hover.
  const hovered = nodes.get(hoveredId);
  const litIds = hovered && litBy(hovered.id, graph.edges);
  // With nothing hovered there is no set, and everything is lit.
  const lit = (id: string) => litIds?.has(id) ?? true;
  // One listener for hundreds of nodes.
  const nodeAt = ({ target }: SyntheticEvent) => (target as SVGElement).dataset.node ?? '';

  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: a picture; the keyboard reaches the same memories in the lists
    <svg
      ref={ref}
      role="img"
      aria-label="Memory graph"
      viewBox={`0 0 ${W} ${H}`}
      className="block h-[min(70vh,640px)] w-full select-none"
      onPointerOver={(event) => setHoveredId(nodeAt(event))}
      onPointerLeave={() => setHoveredId('')}
      onClick={(event) => {
        const node = nodes.get(nodeAt(event));
        // Scopes share the listener but aren't memories, so a click on one opens nothing.
        if (node && node.kind !== 'scope') onOpen(node.id);
      }}
    >
      <marker id={arrowId} viewBox="0 0 8 8" refX={8} refY={4} markerWidth={6} markerHeight={6} orient="auto">
        <path d="M0 0 8 4 0 8z" fill="var(--color-violet)" />
      </marker>
      {graph.edges.map(({ from, to, rel }) => {
        const [start, end] = [positions.get(from), positions.get(to)];
        // An edge may name a node that isn't in the graph and so has no position. The unchecked
        // `nodes.get(to)` below relies on this test.
        if (!start || !end) return null;
        return (
          <Edge
            key={`${from} ${to} ${rel}`}
            start={start}
            end={end}
            rel={rel}
            arrowId={arrowId}
            gap={rel === 'supersedes' ? radiusOf(nodes.get(to)!) + 1 : 0}
            lit={lit(from) && lit(to)}
          />
        );
      })}
      {graph.nodes.map((node) => {
        const Shape = node.kind === 'scope' ? ScopeNode : MemoryNode;
        return <Shape key={node.id} node={node} at={positions.get(node.id)!} lit={lit(node.id)} />;
      })}
      {/* Over the memories, which crowd around their scope. */}
      {graph.nodes.map(
        (node) =>
          node.kind === 'scope' && (
            <ScopeLabel key={node.id} node={node} at={positions.get(node.id)!} lit={lit(node.id)} pixel={pixel} />
          ),
      )}
      {hovered && hovered.kind !== 'scope' && (
        <NodeTooltip label={hovered.label} at={positions.get(hovered.id)!} pixel={pixel} />
      )}
    </svg>
  );
});

/**
 * Spread last in `Edge`, so these override its default stroke and width; `in_scope` keeps the
 * default colour and is only thinner.
 */
const EDGE_LOOKS: Record<MemoryGraphEdge['rel'], SVGProps<SVGLineElement>> = {
  supersedes: { stroke: 'var(--color-violet)' },
  evidence: { stroke: 'var(--color-success)' },
  same_repo: { stroke: 'var(--color-faint)', strokeDasharray: '4 4' },
  in_scope: { strokeWidth: 1 },
};

interface EdgeProps {
  start: Point;
  end: Point;
  rel: MemoryGraphEdge['rel'];
  /** The line stops this far before its end, so that the dot there doesn't cover the arrowhead. */
  gap: number;
  arrowId: string;
  lit: boolean;
}

const Edge = memo(function Edge({ start, end, rel, gap, arrowId, lit }: EdgeProps) {
  // The part of the line that is drawn: with a length of 100 and a gap of 9 it is 0.91, so the
  // line ends at 91. `|| 1` avoids dividing by zero when both ends coincide, and the lower bound
  // keeps a gap longer than the line from turning it around.
  const share = Math.max(0, 1 - gap / (Math.hypot(end.x - start.x, end.y - start.y) || 1));
  return (
    <line
      x1={start.x}
      y1={start.y}
      x2={start.x + (end.x - start.x) * share}
      y2={start.y + (end.y - start.y) * share}
      stroke="var(--color-line-strong)"
      strokeWidth={1.5}
      opacity={lit ? 0.9 : 0.12}
      markerEnd={rel === 'supersedes' ? `url(#${arrowId})` : undefined}
      {...EDGE_LOOKS[rel]}
    />
  );
});

interface NodeProps {
  node: MemoryGraphNode;
  at: Point;
  lit: boolean;
}

const ScopeNode = ({ node, at, lit }: NodeProps) => (
  <circle
    data-node={node.id}
    cx={at.x}
    cy={at.y}
    r={16}
    fill="var(--color-page)"
    stroke={scopeMeta(node.scope).color}
    strokeWidth={2}
    opacity={lit ? 1 : 0.25}
  />
);

/**
 * The circle's outer edge is 17 units from its centre, the radius of 16 plus half the stroke; the
 * baseline lies 13 pixels below that. Near the bottom it is held at `H - 4`: a scope at 610 with
 * one unit per pixel would get 640 and gets 636. The thick stroke is painted behind the letters to
 * set them off from what they cover.
 */
const ScopeLabel = ({ node, at, lit, pixel }: NodeProps & { pixel: number }) => (
  <text
    x={at.x}
    y={Math.min(at.y + 17 + 13 * pixel, H - 4)}
    textAnchor="middle"
    fontSize={11 * pixel}
    strokeWidth={4 * pixel}
    strokeLinejoin="round"
    paintOrder="stroke"
    opacity={lit ? 1 : 0.25}
    className="pointer-events-none fill-ink stroke-surface font-medium"
  >
    {cut(node.label, 28)}
  </text>
);

const MemoryNode = memo(function MemoryNode({ node, at, lit }: NodeProps) {
  const { color } = kindMeta(node.kind);
  // A proposal is hollow and dashed. Dimming by hover takes precedence over the fainter look of an
  // archived memory.
  const isProposal = node.status === 'proposed';
  return (
    <circle
      data-node={node.id}
      cx={at.x}
      cy={at.y}
      r={radiusOf(node)}
      fill={isProposal ? 'var(--color-page)' : color}
      stroke={color}
      strokeWidth={node.pinned ? 3 : 1.5}
      strokeDasharray={isProposal ? '2 2' : undefined}
      opacity={!lit ? 0.2 : node.status === 'archived' ? 0.45 : 1}
      className="cursor-pointer"
    />
  );
});

function NodeTooltip({ label, at, pixel }: { label: string; at: Point; pixel: number }) {
  // Estimated from the character count, not measured, then turned into drawing units. Twenty
  // characters give 144 pixels, or 288 units at 2 units per pixel; at x 900 that would pass 1000,
  // so the box starts at 602. The group is scaled by `pixel`, which is why the rectangle divides
  // it out again.
  const width = Math.min(320, label.length * 6.4 + 16) * pixel;
  // To the left of its node where the area ends.
  const x = at.x + 10 + width > W ? Math.max(0, at.x - 10 - width) : at.x + 10;
  return (
    <g className="pointer-events-none" transform={`translate(${x} ${at.y}) scale(${pixel})`}>
      <rect y={-12} width={width / pixel} height={22} rx={5} className="fill-raised stroke-line-strong" />
      <text x={8} y={3} fontSize={11.5} className="fill-ink">
        {cut(label, 48)}
      </text>
    </g>
  );
}
