import type { MemoryGraphData } from '../../../../../common/memory';
import { clamp } from '../../../../lib/curves';

/** The drawing area. */
export const W = 1000;
export const H = 640;
const MARGIN = 30;
const MAX_STEP = 12;

export interface Point {
  x: number;
  y: number;
}

interface Body extends Point {
  vx: number;
  vy: number;
}

/** Scopes evenly on an ellipse, and each memory in a ring around its scope. */
function startPositions({ nodes, edges }: MemoryGraphData): Map<string, Point> {
  const positions = new Map<string, Point>();
  const scopes = nodes.filter(({ kind }) => kind === 'scope');
  scopes.forEach(({ id }, index) => {
    const angle = (index / scopes.length) * 2 * Math.PI;
    positions.set(id, { x: W / 2 + Math.cos(angle) * 230, y: H / 2 + Math.sin(angle) * 190 });
  });
  const parents = new Map(edges.filter(({ rel }) => rel === 'in_scope').map(({ from, to }) => [to, from]));
  nodes.forEach(({ id, kind }, index) => {
    if (kind === 'scope') return;
    const { x, y } = positions.get(parents.get(id) ?? '') ?? { x: W / 2, y: H / 2 };
    // The golden angle, so that neighbours in the list don't start side by side.
    const angle = index * 2.399;
    positions.set(id, { x: x + Math.cos(angle) * 60, y: y + Math.sin(angle) * 60 });
  });
  return positions;
}

/** Adds a force to one body and its opposite to the other. */
function push(a: Body, b: Body, fx: number, fy: number): void {
  a.vx += fx;
  a.vy += fy;
  b.vx -= fx;
  b.vy -= fy;
}

function repel(bodies: Body[]): void {
  for (let i = 0; i < bodies.length; i++) {
    const a = bodies[i]!;
    for (let j = i + 1; j < bodies.length; j++) {
      const b = bodies[j]!;
      let dx = a.x - b.x;
      let dy = a.y - b.y;
      let squared = dx * dx + dy * dy;
      if (squared < 1) {
        dx = Math.random() - 0.5;
        dy = Math.random() - 0.5;
        squared = 1;
      }
      const force = 900 / squared / Math.sqrt(squared);
      push(a, b, dx * force, dy * force);
    }
  }
}

function pull(from: Body, to: Body, isScopeEdge: boolean): void {
  const dx = to.x - from.x;
  const dy = to.y - from.y;
  const distance = Math.max(1, Math.hypot(dx, dy));
  const force = (isScopeEdge ? (distance - 70) * 0.02 : (distance - 110) * 0.008) * 0.1;
  push(from, to, dx * force, dy * force);
}

function step(body: Body, cool: number): void {
  body.vx += (W / 2 - body.x) * 0.002;
  body.vy += (H / 2 - body.y) * 0.002;
  body.x = clamp(body.x + clamp(body.vx, -MAX_STEP, MAX_STEP) * cool, MARGIN, W - MARGIN);
  body.y = clamp(body.y + clamp(body.vy, -MAX_STEP, MAX_STEP) * cool, MARGIN, H - MARGIN);
  body.vx *= 0.6;
  body.vy *= 0.6;
}

/** Where each node stands: all repel each other and edges are springs. Quadratic in the nodes, so it runs in a Web Worker. */
export function layout(graph: MemoryGraphData): Map<string, Point> {
  const start = startPositions(graph);
  const byId = new Map(
    graph.nodes.map(({ id }): [string, Body] => {
      const { x, y } = start.get(id)!;
      return [id, { x, y, vx: 0, vy: 0 }];
    }),
  );
  const bodies = [...byId.values()];
  const springs = graph.edges.flatMap((edge) => {
    const [from, to] = [byId.get(edge.from), byId.get(edge.to)];
    return from && to ? [{ from, to, isScopeEdge: edge.rel === 'in_scope' }] : [];
  });
  const rounds = Math.min(260, 60 + bodies.length);
  for (let round = 0; round < rounds; round++) {
    repel(bodies);
    for (const { from, to, isScopeEdge } of springs) pull(from, to, isScopeEdge);
    for (const body of bodies) step(body, 1 - round / rounds);
  }
  return byId;
}
