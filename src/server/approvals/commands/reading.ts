import { filesOf } from './files';
import { readGit } from './git';
import { names } from './options';
import type { Place } from './paths';
import type { SimpleCommand } from './simple-command';

const READERS =
  names(`{ [ basename cat cd cut diff dirname echo egrep fgrep find grep head jq ls nl printf pwd readlink realpath
  rg sort stat tail test tr true wc which xargs`);
const READING_VERBS = names(
  'blame cat-file describe diff grep log ls-files ls-tree merge-base rev-parse shortlog show status',
);
/** With these options some of them write or run something all the same. */
const CHANGES = /^-(delete|fprint|fls|O|-(pre|hostname-bin|compress-program|output|open-files-in-pager|ext-diff))/;

/** Whether a command surely changes nothing. What it starts in turn is judged as a command of its own. */
export function onlyReads(command: SimpleCommand, place: Place): boolean {
  const { path, program, args } = command;
  // A project may have a program of its own by such a name.
  if (path.includes('/') && !/^(\/usr)?\/bin\//.test(path)) return false;
  if (args.some((arg) => CHANGES.test(arg))) return false;
  if (filesOf(command, place).writes.some((path) => path !== '/dev/null')) return false;
  if (program === 'sed') return args[0] === '-n' && /^[\d,$]+p$/.test(args[1] ?? '');
  if (program !== 'git') return READERS.has(program);
  const { global, verb } = readGit(args, place);
  return READING_VERBS.has(verb) && !global.has('-c --config-env --exec-path');
}
