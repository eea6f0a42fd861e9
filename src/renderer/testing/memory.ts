/** For the tests of the memory screens: records, and the played server below the workspace "o". */
import type { MemoryItem, MemoryReceipt } from '../../common/memory';
import { answers, requests, serve } from './played-server';

export const memory = (id: string, more: Partial<MemoryItem> = {}): MemoryItem => ({
  id,
  title: id,
  preview: `About ${id}`,
  kind: 'decision',
  scope: 'shared',
  status: 'active',
  pinned: false,
  source: 'human',
  ingestStatus: 'done',
  usedInRuns: 0,
  createdAt: 1,
  updatedAt: 1,
  ...more,
});

export const receipt = (id: string, more: Partial<MemoryReceipt> = {}): MemoryReceipt => ({
  id,
  runKind: 'room',
  runRef: 'r',
  agentId: 'a',
  createdAt: 1,
  memoryIds: ['m'],
  titles: [`Told in ${id}`],
  tags: ['plove:org:o:room:r'],
  chars: 80,
  stale: false,
  queryHash: 'hash',
  requestIds: [],
  ...more,
});

const BRAIN = '/brain/o';

export const serveBrain = (route: string, answer: unknown) => serve(route.replace(' ', ` ${BRAIN}`), answer);

/** Lists hold those of the statuses that were asked for, and each one by itself has its content. */
export function serveMemories(...memories: MemoryItem[]): void {
  answers.set(`GET ${BRAIN}/memories`, () => {
    const [route] = requests.at(-1)!;
    return { memories: memories.filter(({ status }) => route.includes(status)) };
  });
  for (const each of memories) {
    serveBrain(`GET /memories/${each.id}`, { memory: { ...each, content: `All of ${each.id}` } });
    serveBrain(`GET /memories/${each.id}/receipts`, { receipts: [] });
  }
}

export const asked = () => requests.map(([route, body]) => [route.replace(BRAIN, ''), body] as const);

export const writes = () => asked().filter(([route]) => !route.startsWith('GET'));
