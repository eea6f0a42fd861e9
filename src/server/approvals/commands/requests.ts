import type { Options } from './options';

/** Where a forge merges, commits past the working copy, starts a workflow, or keeps its secrets and rules. */
const CHANGES =
  /\/(merges?|secrets|variables|dispatches|protection|git\/refs|repository\/(files|commits))([/?]|$)|\brepos\/[^/\s]+\/[^/\s]+(\/contents\/|$)/;
const MUTATIONS = /\b(mergePullRequest|enablePullRequestAutoMerge|createCommitOnBranch|mergeBranch|updateRefs?)\b/;
/** What an agent tries out there is its own work. */
const THIS_COMPUTER = /^(\w+:\/\/)?((localhost|127\.[\d.]+|0\.0\.0\.0|\[::1\])(:\d+)?|:\d+)(\/|$)/;

/** With a body a request posts, unless it names another method. */
export const methodOf = (options: Options, body: string): string =>
  options.values('-X --request --method')[0] ?? (options.has(body) ? 'post' : 'get');

/** A request that deletes, merges, commits past the working copy or changes secrets. */
export function isDangerousRequest(method: string, addresses: string[], texts: string[]): boolean {
  if (/^delete$/i.test(method)) return true;
  if (/^(get|head)$/i.test(method)) return false;
  return (
    addresses.some((each) => CHANGES.test(each) && !THIS_COMPUTER.test(each)) ||
    texts.some((text) => MUTATIONS.test(text))
  );
}

const SENDS =
  /\b(?:requests|httpx|session|client|http|axios|got|ky)\.(post|put|patch|delete)\(|\b(?:fetch|urlopen|request)\(/i;

/** Whether a script of Python, Node and their like sends such a request. */
export function sendsDangerousRequest(code: string, literals: string[]): boolean {
  const sends = SENDS.exec(code);
  const method = sends && (sends[1] ?? literals.find((text) => /^(post|put|patch|delete)$/i.test(text)));
  const isHere = literals.some((text) => THIS_COMPUTER.test(text));
  return Boolean(method) && isDangerousRequest(isHere ? 'post' : method!, literals, literals);
}
