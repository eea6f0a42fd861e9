import { type ChildProcess, spawn } from 'node:child_process';

/** Ends the tool's group and those of its descendants, as `killCli` does, and removes the run's folder. */
const END_TOOL = `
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

/**
 * Has the shell run a script once this process is gone, even when it was killed and could do nothing more, unless the
 * answered function is called before. The shell waits on a pipe that only this process holds: a line means that all is
 * done, and the pipe's end without one that this process is gone.
 */
function afterThisProcess(script: string, ...args: string[]): () => void {
  // There the system ends the children of a process that is gone.
  if (process.platform === 'win32') return () => {};
  const watcher = spawn('/bin/sh', ['-c', `read -r _ && exit\n${script}`, 'nuvra-watcher', ...args], {
    cwd: '/',
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  });
  watcher.on('error', (error) => console.error(`[worker] A watcher of this process didn't start: ${error.message}`));
  watcher.stdin?.on('error', () => {});
  watcher.unref();
  return () => void watcher.stdin?.end('\n');
}

/** Has a tool that leads a process group end with this process, and the run's folder, in which secrets lie, go with it. */
export function endWithThisProcess(tool: ChildProcess, runDir: string): void {
  if (tool.pid !== undefined) tool.once('exit', afterThisProcess(END_TOOL, String(tool.pid), runDir));
}

/** Has a folder with secrets go with this process. Answers how to leave that. */
export const removeWithThisProcess = (folder: string) => afterThisProcess('rm -rf -- "$1"', folder);
