import { readdirSync, readFileSync } from 'node:fs';

/** Empty for a process that has ended meanwhile. */
function readProc(pid: number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8');
  } catch {
    return '';
  }
}

const megabytes = (pids: number[]) =>
  Math.round(
    pids.reduce((sum, pid) => sum + Number(/^Pss:\s+(\d+)/m.exec(readProc(pid, 'smaps_rollup'))?.[1] ?? 0), 0) / 1024,
  );

/** The proportional memory in MB, on Linux, of a process, of the Node processes below it, and of all others below it. */
export function memoryOfTree(root: number): { own: number; node: number; others: number } {
  const all = readdirSync('/proc').map(Number).filter(Boolean);
  const parents = new Map(all.map((pid) => [pid, Number(/^PPid:\s+(\d+)/m.exec(readProc(pid, 'status'))?.[1])]));
  const below = (parent: number): number[] =>
    all.filter((pid) => parents.get(pid) === parent).flatMap((pid) => [pid, ...below(pid)]);
  const isNode = (pid: number) => readProc(pid, 'cmdline').startsWith(process.execPath);
  const descendants = below(root);
  return {
    own: megabytes([root]),
    node: megabytes(descendants.filter(isNode)),
    others: megabytes(descendants.filter((pid) => !isNode(pid))),
  };
}
