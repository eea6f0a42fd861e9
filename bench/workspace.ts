import { execFile, spawn } from 'node:child_process';
import { appendFile, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { getWorkspaceGit } from '../src/main/worker/workspace/git-snapshot';
import { searchWorkspaceFiles } from '../src/main/worker/workspace/search';

const FILES = 50_000;
const COMMITS = 10_000;
const MAX_TIMES_GIT = 1.3;
const MAX_SEARCH_MS = 100;

const execute = promisify(execFile);

/** The git panel and the file search of a machine, in a large repository. */
export async function run(): Promise<{ name: string; value: string; limit?: string; ok?: boolean }[]> {
  const repoPath = await mkdtemp(join(tmpdir(), 'nuvra-bench-'));
  const git = (...args: string[]) => execute('git', args, { cwd: repoPath, maxBuffer: 1 << 30 });
  try {
    await git('init', '-q', '-b', 'main');
    await importHistory(repoPath);
    await git('reset', '-q', '--hard', 'main');
    await git('update-ref', 'refs/remotes/origin/main', 'main~100');
    await git('config', 'remote.origin.url', 'https://example.com/app.git');
    await git('config', 'remote.origin.fetch', '+refs/heads/*:refs/remotes/origin/*');
    await git('branch', '-q', '-u', 'origin/main');
    await appendFile(join(repoPath, filePath(0)), 'changed\n');

    // What a person would type to see the same, all at once.
    const byHand = () =>
      Promise.all([
        git('status', '--porcelain'),
        git('diff', 'HEAD'),
        git('log', '-n', '25'),
        git('rev-list', '--count', '@{u}..HEAD'),
        git('rev-list', '--count', 'HEAD..@{u}'),
        git('branch', '-a'),
        git('stash', 'list'),
      ]);
    const [hand, snapshot] = await middleTimes(15, byHand, () => getWorkspaceGit({ repoPath }));

    const first = await timeOf(() => searchWorkspaceFiles({ repoPath, query: 'f' }));
    const searches: number[] = [];
    for (const query of ['fi', 'file-4', 'm3 ', 'src', 'pfl99', 'nothing like it', 'p1/src/m', 'f']) {
      searches.push(await timeOf(() => searchWorkspaceFiles({ repoPath, query })));
    }
    const slowest = Math.max(...searches);
    return [
      {
        name: `git snapshot of ${FILES} files and ${COMMITS} commits, against git by hand`,
        value: `${(snapshot / hand).toFixed(2)} times (${snapshot.toFixed(0)} ms)`,
        limit: `${MAX_TIMES_GIT} times`,
        ok: snapshot <= hand * MAX_TIMES_GIT,
      },
      { name: `first search among ${FILES} file names`, value: `${first.toFixed(0)} ms` },
      {
        name: 'slowest of the searches after it',
        value: `${slowest.toFixed(0)} ms`,
        limit: `${MAX_SEARCH_MS} ms`,
        ok: slowest <= MAX_SEARCH_MS,
      },
    ];
  } finally {
    await rm(repoPath, { recursive: true, force: true });
  }
}

const filePath = (at: number) => `packages/p${at % 50}/src/m${Math.floor(at / 50) % 20}/file-${at}.ts`;

async function importHistory(repoPath: string): Promise<void> {
  const load = spawn('git', ['fast-import', '--quiet'], { cwd: repoPath, stdio: ['pipe', 'ignore', 'inherit'] });
  const ended = new Promise<void>((resolve, reject) => {
    load.on('error', reject);
    load.on('exit', (code) => (code === 0 ? resolve() : reject(new Error(`git fast-import ended with ${code}`))));
  });
  const perCommit = FILES / COMMITS;
  for (let commit = 0; commit < COMMITS; commit++) {
    const message = `Change ${commit}`;
    const person = `Owner <owner@example.com> ${1_700_000_000 + commit} +0000`;
    const lines = [`commit refs/heads/main\ncommitter ${person}\ndata ${message.length}\n${message}`];
    for (let at = commit * perCommit; at < (commit + 1) * perCommit; at++) {
      const content = `export const value = ${at};\n`;
      lines.push(`M 100644 inline ${filePath(at)}\ndata ${content.length}\n${content}`);
    }
    load.stdin.write(`${lines.join('\n')}\n`);
  }
  load.stdin.end();
  await ended;
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/** The middle time of both, taken in turns: what else the machine does then slows both. */
async function middleTimes(
  rounds: number,
  one: () => Promise<unknown>,
  other: () => Promise<unknown>,
): Promise<[number, number]> {
  const times: [number, number][] = [];
  for (let round = 0; round < rounds; round++) times.push([await timeOf(one), await timeOf(other)]);
  const middle = (at: 0 | 1) => times.map((pair) => pair[at]).sort((a, b) => a - b)[Math.floor(rounds / 2)]!;
  return [middle(0), middle(1)];
}
