import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Waits on a pipe that only this process holds. A line means that the tool has ended; the pipe's end without one means
 * that this process is gone. It then ends the tool's group and those of its descendants, as `killCli` does, and removes
 * the run's folder, in which secrets lie.
 */
const WATCHER = `
read -r _ && exit
groups=$(ps -A -o pid=,ppid=,pgid= | awk -v root="$1" '
  { parent[$1] = $2; group[$1] = $3 }
  END {
    for (pid in parent) {
      for (up = pid; up != root && up > 1 && (up in parent); ) up = parent[up]
      if (up == root && group[pid] > 1) print group[pid]
    }
  }')
for group in $1 $groups; do kill -s TERM -- "-$group"; done
sleep 2
for group in $1 $groups; do kill -s KILL -- "-$group"; done
rm -rf -- "$2"
`;

/** Has a tool that leads a process group end with this process, even when this one is killed and can do nothing more. */
export function endWithThisProcess(tool: ChildProcess, runDir: string): void {
  // There the system ends the children of a process that is gone.
  if (process.platform === 'win32' || tool.pid === undefined) return;
  const watcher = spawn('/bin/sh', ['-c', WATCHER, 'nuvra-watcher', String(tool.pid), runDir], {
    cwd: '/',
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  watcher.on('error', (error) => console.error(`[worker] The tool's watcher didn't start: ${error.message}`));
  watcher.stdin?.on('error', () => {});
  watcher.unref();
  tool.once('exit', () => watcher.stdin?.end('\n'));
}
