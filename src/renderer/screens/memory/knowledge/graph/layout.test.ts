/*
 * Checks the layout by its properties rather than by exact coordinates, as it may use random
 * nudges for nodes that nearly coincide. Both tests build their graph with `clusters` and look up
 * the resulting points by id.
 */
import { expect, test } from 'vitest';
import type { MemoryGraphData, MemoryGraphNode } from '../../../../../common/memory';
import { H, layout, type Point, W } from './layout';

/**
 * Holds just the two node fields that `layout` reads.
 */
const node = (id: string, kind: MemoryGraphNode['kind']) => ({ id, kind }) as MemoryGraphNode;
const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);

/**
 * Scopes are `s0`, `s1` and so on, and their memories `s0-0`, `s0-1`.
 */
function clusters(scopes: number, each: number): MemoryGraphData {
  const ids = Array.from({ length: scopes }, (_, n) => `s${n}`);
  const edges = ids.flatMap((from) =>
    Array.from({ length: each }, (_, n) => ({ from, to: `${from}-${n}`, rel: 'in_scope' as const })),
  );
  const nodes = [...ids.map((id) => node(id, 'scope')), ...edges.map(({ to }) => node(to, 'note'))];
  return { nodes, edges, total: edges.length };
}

test('memories gather around their own scope', () => {
  const graph = clusters(2, 8);
  const at = layout(graph);
  for (const { from, to } of graph.edges) {
    const other = from === 's0' ? 's1' : 's0';
    expect(distance(at.get(to)!, at.get(from)!)).toBeLessThan(distance(at.get(to)!, at.get(other)!));
  }
});

test('the largest graph stays inside the area, also with an edge to a node that was left out', () => {
  const graph = clusters(4, 99);
  graph.edges.push({ from: 's0-0', to: 'left out', rel: 'evidence' });
  const points = [...layout(graph).values()];
  // 4 scopes and 4 × 99 memories make 400. A NaN coordinate fails the comparisons and lowers the
  // count.
  expect(points.filter(({ x, y }) => x >= 30 && x <= W - 30 && y >= 30 && y <= H - 30)).toHaveLength(400);
});
