import { filesOf } from './files';
import { parseOptions, RUNTIME } from './options';
import type { Place } from './paths';
import type { SimpleCommand } from './simple-command';

const CURRENT_BRANCH = /^(branch --show-current|rev-parse --abbrev-ref HEAD|symbolic-ref --short HEAD)$/;
/** What shells are told to `eval` only sets variables. */
const PRINTS_SETTINGS =
  /^(fnm env|(py|rb|nod)env init|brew shellenv|(direnv|mise) (hook|export|activate)|opam env|minikube docker-env|ssh-agent)( |$)/;

/** What a command prints, where its words tell that; of a list of files at least where they lie. */
export function outputOf(command: SimpleCommand, place: Place): string {
  const { program, args, stdin, cwd } = command;
  const listed = (folders: string[]) => folders.map((folder) => `${folder}/${RUNTIME}`).join(' ') || RUNTIME;
  switch (program) {
    case 'echo':
    case 'printf': {
      const words = args.filter((arg, index) => index > 0 || !/^(-[neE]+|%s(\\n)?)$/.test(arg));
      return program === 'printf' && words[0]?.includes('%') ? RUNTIME : words.join(' ').replaceAll('\\n', '\n');
    }
    case 'cat':
      return (args.length === 0 && stdin) || RUNTIME;
    case 'tee':
      return stdin || RUNTIME;
    case 'pwd':
      return cwd;
    case 'mktemp':
      return args.every((arg) => arg === '-d') ? '/tmp/tmp.mktemp' : RUNTIME;
    case 'which':
      return parseOptions(args).operands[0] ?? RUNTIME;
    case 'git':
      return CURRENT_BRANCH.test(args.join(' ')) ? 'HEAD' : RUNTIME;
    case 'find':
      return listed(args.slice(0, 1));
    case 'grep':
    case 'rg':
      return parseOptions(args).has('-l --files-with-matches') ? listed(filesOf(command, place).reads) : RUNTIME;
    default:
      return PRINTS_SETTINGS.test([program, ...args].join(' ')) ? ':' : RUNTIME;
  }
}
