import type { FailureCode } from '../../common/failure-codes';
import { conflict, Failure } from '../core/failure';

/** git on a machine doesn't get through to where the repository is: the same may go well later. */
export class RemoteAway extends Failure {
  constructor(
    /** Without git's own words, and without advice. */
    readonly sentence: string,
    message: string,
  ) {
    super(409, message);
  }
}

/** The host of an address, which git writes in several ways. */
function hostIn(address: string): string {
  const host = /^\w+:\/\/(?:[^/@]*@)?([^/:]+)/.exec(address)?.[1] ?? address.replace(/^.*@|:.*$/g, '');
  return /^(ssh\.)?github\.com$/i.test(host) ? 'GitHub' : host;
}

/** How git, or the ssh that it starts, says that there was no answer. A hook's own words on its network aren't meant. */
const UNREACHED = [
  /^fatal: unable to access '([^']+)': (?!The requested URL|.*certificate).*(?:resolve|connect|timed out|recv|send|reply|handshake|proxy)/im,
  /^fatal: unable to (?:connect to|look up) ([^\s:]+)/m,
  /^ssh: (?:Could not resolve hostname|connect to host) ([^\s:]+)/im,
];

const TROUBLED = /^fatal: unable to access '([^']+)': The requested URL returned error: (?:429|5\d\d)/m;

/** What people can do about git's other refusals. `$host` and `$machine` are filled in. */
const REFUSALS: [words: RegExp, sentence: string][] = [
  [
    /^fatal: unable to access '([^']+)': .*certificate/im,
    'There is no safe connection from $machine to $host. Look whether the clock there is right, and whether a proxy needs a certificate of its own.',
  ],
  [
    /^fatal: unable to access '([^']+)': The requested URL returned error: 40[34]|^fatal: repository '([^']+)' not found/m,
    '$host refuses this: the repository doesn’t exist, or the account that is signed in on $machine may not do that there.',
  ],
  [
    /^fatal: could not read (?:Username|Password) for '([^']+)'|^fatal: Authentication failed for '([^']+)'/m,
    'git on $machine isn’t signed in to $host. Sign in there, for GitHub with “gh auth login”, and try again.',
  ],
  [
    /^(\S+@[^\s:]+): Permission denied \(.*publickey/m,
    '$host takes none of the SSH keys on $machine. Add one to the account there, and try again.',
  ],
  [
    /^Host key verification failed/m,
    'git on $machine doesn’t know the server of this repository yet. Connect to it once with ssh in a terminal there, and try again.',
  ],
  [
    /^fatal: '[^']+' does not appear to be a git repository|^fatal: No configured push destination/m,
    'This repository has no address to push to and fetch from. Add one in a terminal with “git remote add origin …”.',
  ],
  [
    /\[remote rejected\].*(?:protected branch|rule violations|pre-receive hook declined)/,
    'The rules of the repository refuse this push. Push another branch and open a pull request, or see below what is asked for.',
  ],
  [
    /^ ! \[rejected\].*\((?:fetch first|non-fast-forward)\)/m,
    'The branch has commits on the remote that are missing here. Pull first, then push again.',
  ],
  [
    /^fatal: Unable to create '.*\.lock': File exists/m,
    'Another git command is at work in this folder. Try again in a moment; if that doesn’t help, one was cut off, and its lock file can be deleted.',
  ],
  [
    /^fatal: detected dubious ownership/m,
    'git on $machine doesn’t trust this folder, since it belongs to another user. Below stands how to allow it.',
  ],
  [
    /^fatal: refusing to merge unrelated histories/m,
    'The two branches have no commit in common, so git doesn’t merge them. Look whether the folder belongs to this repository.',
  ],
  [
    /^(?:fatal|error): .*(?:No space left on device|Out of diskspace)/m,
    'The disk of $machine is full. Make room there, and try again.',
  ],
];

/** What git tells about its progress, and advice for terminals. */
const ASIDE = /^(?:Cloning into |hint: |To |From |Everything up-to-date).*\n?/gm;

/** What a machine answered in place of a result: git's own words get a sentence above them that says what to do. */
export function failureOn(machineName: string, words: string, code?: FailureCode): Failure {
  const details = words.replace(ASIDE, '').trim() || words;
  for (const pattern of UNREACHED) {
    const address = pattern.exec(words)?.[1];
    if (!address) continue;
    const sentence = `${machineName} can’t reach ${hostIn(address)}.`;
    return new RemoteAway(sentence, `${sentence} Check its connection to the internet, and try again.\n${details}`);
  }
  const troubled = TROUBLED.exec(words)?.[1];
  if (troubled) {
    const sentence = `${hostIn(troubled)} has trouble right now.`;
    return new RemoteAway(sentence, `${sentence} Try again later.\n${details}`);
  }
  for (const [pattern, sentence] of REFUSALS) {
    const match = pattern.exec(words);
    if (!match) continue;
    const host = hostIn(match.slice(1).find(Boolean) ?? '');
    const machine = machineName.replace(/^The /, 'the ');
    const filled = sentence.replaceAll('$host', () => host).replaceAll('$machine', () => machine);
    return conflict(`${filled[0]!.toUpperCase()}${filled.slice(1)}\n${details}`, code);
  }
  return conflict(words, code);
}
