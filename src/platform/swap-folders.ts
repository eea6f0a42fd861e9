/**
 * The program that puts a new version of the application in the place of the running one. It is plain JavaScript in a
 * text, since it has to run while none of the application's own files may be in use.
 *
 * Its argument, as JSON: the process to wait for, the application's folder, the folder of
 * the new version, the one that held the download, a file that exists when the application shall start again, and how.
 */
export const SWAP_FOLDERS = `
const { spawn } = require('node:child_process');
const { existsSync, renameSync, rmSync } = require('node:fs');
const { running, app, next, staging, restartMark, relaunch } = JSON.parse(process.argv[1]);
const old = app + '.old';

function isRunning(pid) {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}

function swap() {
  rmSync(old, { recursive: true, force: true });
  renameSync(app, old);
  try {
    renameSync(next, app);
  } catch (error) {
    renameSync(old, app);
    throw error;
  }
}

(async () => {
  const sleep = () => new Promise((resolve) => setTimeout(resolve, 50));
  while (isRunning(running)) await sleep();
  const restart = existsSync(restartMark);
  try {
    swap();
  } catch {
    // The running version stays where it was.
  }
  if (restart) spawn(relaunch[0], relaunch.slice(1), { detached: true, stdio: 'ignore' }).unref();
  rmSync(staging, { recursive: true, force: true });
  rmSync(old, { recursive: true, force: true });
})();
`;
