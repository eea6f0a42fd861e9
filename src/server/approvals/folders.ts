import type { GateFolders } from '../../common/worker';
import { isLoopback } from '../core/config';
import { filesOf } from './commands/files';
import { resolvePath } from './commands/paths';
import { type LocalCall, withinTimeLimit } from './danger';

/** Whether a name fits a pattern with `*` and `?`, without a regular expression that could backtrack. */
function fits(name: string, pattern: string): boolean {
  if (name.startsWith('.') && !pattern.startsWith('.')) return false;
  let [at, index, star, starAt] = [0, 0, -1, 0];
  while (at < name.length) {
    if (pattern[index] === '*') [star, starAt] = [index++, at];
    else if (pattern[index] === '?' || pattern[index] === name[at]) [at, index] = [at + 1, index + 1];
    else if (star < 0) return false;
    else [at, index] = [++starAt, star + 1];
  }
  return /^\**$/.test(pattern.slice(index));
}

/** Tells of a path whether the innermost listed folder that holds it is the agent's own or a private one. */
function zoneFinder(folders: GateFolders, { place }: LocalCall) {
  const split = (path: string, cwd: string) => resolvePath(path, { ...place, cwd }).split('/');
  const listed = (['private', 'own'] as const)
    .flatMap((zone) => folders[zone].map((folder) => ({ zone, names: split(folder, '/') })))
    .sort((a, b) => b.names.length - a.names.length);
  return (path: string, cwd = place.cwd) => {
    const own = split(path, cwd);
    return listed.find(({ zone, names }) =>
      names.every((name, index) => {
        const given = own[index];
        // A pattern that may reach a private folder counts as reaching it.
        return given !== undefined && (fits(given, name) || (zone === 'private' && fits(name, given)));
      }),
    )?.zone;
  };
}

/** Whether a file tool stays in the agent's own folders. */
export function staysInOwnFolders(call: LocalCall, folders: GateFolders): boolean {
  const zoneOf = zoneFinder(folders, call);
  const paths = call.paths.length > 0 ? call.paths : ['.'];
  return withinTimeLimit(() => paths.every((path) => zoneOf(path) === 'own')) ?? false;
}

/** Host and port of an address; all loopback names are one. */
function hostKey({ hostname, port }: URL): string {
  return `${isLoopback(hostname) || hostname === '0.0.0.0' ? 'localhost' : hostname}:${port}`;
}

function callsApi(word: string, servers: URL[]): boolean {
  if (!word.includes('/api')) return false;
  // Programs such as curl take an address without its scheme.
  const address = /^\w+:\/\//.test(word) ? word : `http://${word.startsWith(':') ? 'localhost' : ''}${word}`;
  if (!URL.canParse(address)) return false;
  const url = new URL(address);
  return servers.some(
    (server) =>
      hostKey(server) === hostKey(url) && `${url.pathname}/`.startsWith(`${server.pathname.replace(/\/$/, '')}/api/`),
  );
}

/** A word, and what stands behind the option or the sign that it begins with. */
const readingsOf = (word: string) => [
  word,
  word.slice(word.indexOf('=') + 1).replace(/^(@|file:\/\/|-\w(?=[/~]))/, ''),
];

/**
 * Whether a call reaches for what keeps approvals in force: a private folder of the app, the worker, a run or the server,
 * or the API of the server at one of these addresses.
 */
export function touchesPrivate(call: LocalCall, folders: GateFolders, serverUrls: string[]): boolean {
  const { command, commands, paths, place } = call;
  const zoneOf = zoneFinder(folders, call);
  const servers = serverUrls.filter((url) => URL.canParse(url)).map((url) => new URL(url));
  const reaches = (word: string, cwd: string) =>
    readingsOf(word).some((each) => zoneOf(each, cwd) === 'private' || callsApi(each, servers));
  const judge = () => {
    if (paths.some((path) => zoneOf(path) === 'private')) return true;
    if (!commands) return ['.', ...command.split(/[\s;&|()<>"'`]+/)].some((word) => reaches(word, place.cwd));
    return commands.some((each) => {
      const { reads, writes } = filesOf(each, { ...place, cwd: each.cwd });
      return [each.cwd, each.path, ...each.args, ...reads, ...writes].some((word) => reaches(word, each.cwd));
    });
  };
  return withinTimeLimit(judge) ?? true;
}
