import { type Options, parseOptions, RUNTIME } from './options';
import { isInside, isSecret, isSensitive, type Place, resolvePath } from './paths';

/** Branches that others build on. */
const MAIN_BRANCH = /^(main|master|trunk|production|prod|release)$/i;

const GLOBAL_OPTIONS = '-C -c --git-dir --work-tree --namespace --exec-path --config-env';
const VERB_OPTIONS: Record<string, string> = {
  push: '-o --push-option --repo --receive-pack --exec',
  checkout: '-b -B --orphan',
  switch: '-c -C --create --force-create --orphan',
  merge: '-m -F -s -X --message',
  clean: '-e --exclude',
  restore: '-s --source',
  stash: '-m --message',
  tag: '-m -F --message',
};

const verbIs =
  (pattern: RegExp) =>
  ({ operands }: Options) =>
    pattern.test(operands[0] ?? '');

/** Verbs that throw work away, whatever the branch. */
const DISCARDS: Record<string, (options: Options, args: string[]) => boolean> = {
  rm: ({ has }) => !has('--cached -n --dry-run'),
  clean: ({ has }) => !has('-n --dry-run'),
  reset: ({ has }) => has('--hard --merge'),
  restore: ({ has }) => !has('--staged -S') || has('--worktree -W'),
  checkout: ({ has, operands }, args) =>
    has('-f --force --ours --theirs') ||
    args.slice(0, -1).includes('--') ||
    (!has('-b -B') && (operands.length > 1 || /^\.|[*/]$|\.[a-z]{1,5}$/i.test(operands[0] ?? ''))),
  switch: ({ has }) => has('-f --force --discard-changes'),
  branch: ({ has }) => has('-d -D --delete -f --force'),
  tag: ({ has }) => has('-d --delete -f --force'),
  'update-ref': () => true,
  'filter-branch': () => true,
  'filter-repo': () => true,
  prune: ({ has }) => !has('-n --dry-run'),
  gc: ({ has }) => has('--prune'),
  stash: verbIs(/^(drop|clear)$/),
  reflog: verbIs(/^(expire|delete)$/),
  worktree: verbIs(/^remove$/),
  remote: verbIs(/^(remove|rm)$/),
  submodule: verbIs(/^(deinit|foreach)$/),
  subtree: ({ operands }) => operands[0] === 'push' && MAIN_BRANCH.test(operands.at(-1)!),
};

/** The branches that the repository may be on while a command's parts run. Null is one that isn't known. */
export type Branches = Set<string | null>;

const isMain = (branch: string | null) => branch === null || branch.includes(RUNTIME) || MAIN_BRANCH.test(branch);

function isDangerousPush({ has, operands }: Options, isOnMain: boolean): boolean {
  if (has('-n --dry-run')) return false;
  if (has('-f -d --force --force-with-lease --force-if-includes --delete --all --branches --mirror --prune'))
    return true;
  const refs = operands.slice(has('--repo') ? 0 : 1);
  if (refs.length === 0) return operands[0] === RUNTIME || (isOnMain && !has('--tags'));
  return refs.some((ref) => {
    if (/^[+:]|\*/.test(ref)) return true;
    const target = ref.slice(ref.lastIndexOf(':') + 1).replace(/^(refs\/)?heads\//, '');
    // Whatever follows "feature/", it isn't main.
    return target === 'HEAD' || target === '@' ? isOnMain : !target.includes('/') && isMain(target);
  });
}

function followSwitch(verb: string, { values, operands }: Options, branches: Branches): void {
  const [created] = values(VERB_OPTIONS[verb]!);
  const name = created ?? operands[0];
  if (name === undefined) return;
  // What `checkout` names may be a file.
  if (created || verb === 'switch') branches.clear();
  branches.add(name === '-' || name.startsWith('@{') ? null : name.replace(/^(origin|upstream)\//, ''));
}

/** Git's verb with its arguments, and where it works. */
export function readGit(args: string[], place: Place) {
  const global = parseOptions(args, GLOBAL_OPTIONS, { untilOperand: true });
  const [verb = '', ...rest] = global.operands;
  const cwd = resolvePath(global.values('-C').join('/') || '.', place);
  return { global, verb, rest, place: { ...place, cwd } };
}

/** Judges one git command, and notes in `branches` where it switches to. */
export function isDangerousGit(args: string[], outer: Place, branches: Branches): boolean {
  const { global, verb, rest, place } = readGit(args, outer);
  if (verb.includes(RUNTIME) || global.values('-c').some((setting) => /^(alias\.|remote\..*\.push=)/i.test(setting)))
    return true;
  const options = parseOptions(rest, Object.hasOwn(VERB_OPTIONS, verb) ? VERB_OPTIONS[verb] : '');
  if (Object.hasOwn(DISCARDS, verb) && DISCARDS[verb]!(options, rest)) return true;

  const isElsewhere =
    global.has('--git-dir') || (place.repository !== '' && !isInside(place.cwd, resolvePath(place.repository, place)));
  const isOnMain = isElsewhere || [...branches].some(isMain);
  switch (verb) {
    case 'push':
      return isDangerousPush(options, isOnMain);
    case 'merge':
      // Catching up with its own remote brings nothing new to main.
      return isOnMain && options.operands.some((name) => !isMain(name.replace(/^(origin|upstream)\//, '')));
    case 'checkout':
    case 'switch':
      followSwitch(verb, options, branches);
      return false;
    case 'mv':
      return options.operands.some((path) => isSensitive(path, place));
    case 'add':
      return options.operands.some((path) => isSecret(path, place));
    default:
      return false;
  }
}
