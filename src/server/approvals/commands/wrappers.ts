import { GLOBAL_OPTIONS } from './git';
import { byProgram, names, parseOptions, RUNTIME } from './options';

/** What a program runs in turn. */
export type Inner =
  /** Another program with its arguments. */
  | { kind: 'command'; words: string[]; cwd?: string }
  /** A text that a shell reads. */
  | { kind: 'shell'; text: string }
  /** A text that another interpreter reads. */
  | { kind: 'code'; text: string }
  /** A script file with its arguments. */
  | { kind: 'file'; words: string[]; language: 'shell' | 'code' };

type Wrapper = (args: string[], stdin: string | undefined) => Inner[];

const command = (words: string[], cwd?: string): Inner[] => (words.length > 0 ? [{ kind: 'command', words, cwd }] : []);
const shell = (text: string | undefined): Inner[] => (text ? [{ kind: 'shell', text }] : []);
const leading = (args: string[], valued = '') => parseOptions(args, valued, { untilOperand: true });

/** Runs what follows its options and `skip` operands of its own. */
const prefix =
  (valued = '', skip = 0): Wrapper =>
  (args) =>
    command(leading(args, valued).operands.slice(skip));

/** Runs what follows one of these verbs. */
const afterVerb =
  (verbs: string, valued = '', inner = prefix(valued)): Wrapper =>
  (args, stdin) => {
    const [verb = '', ...rest] = leading(args, valued).operands;
    return names(verbs).has(verb) ? inner(rest, stdin) : [];
  };

const afterDashes: Wrapper = (args) => (args.includes('--') ? command(args.slice(args.indexOf('--') + 1)) : []);

const STDIN = names('- /dev/stdin');

const posixShell: Wrapper = (args, stdin) => {
  const options = leading(args, '-o -O --rcfile --init-file');
  const [first] = options.operands;
  if (options.has('-c --command')) return shell(first);
  if (options.has('-n --version')) return [];
  if (first === undefined || STDIN.has(first) || options.has('-s')) return shell(stdin);
  return [{ kind: 'file', words: options.operands, language: 'shell' }];
};

const windowsShell: Wrapper = (args, stdin) => {
  if (args.some((arg) => /^-(e|ec|enc|encodedcommand)$/i.test(arg))) return shell(RUNTIME);
  const start = args.findIndex((arg) => /^(-c|-command|\/c|\/k)$/i.test(arg));
  return shell(start < 0 ? stdin : args.slice(start + 1).join(' '));
};

/** `inline` names the options that carry a script. */
const interpreter =
  (inline: string, valued = '', read = (script: string) => script): Wrapper =>
  (args, stdin) => {
    const options = leading(args, `${inline} ${valued}`);
    const scripts = options.values(inline);
    if (scripts.length > 0) return scripts.map((text) => ({ kind: 'code', text: read(text) }));
    const [first] = options.operands;
    if (first === undefined || STDIN.has(first)) return stdin ? [{ kind: 'code', text: read(stdin) }] : [];
    return options.has('--test --check') ? [] : [{ kind: 'file', words: options.operands, language: 'code' }];
  };

/** Quotes by which these languages run a command become a call of one. */
const quotesAsCalls = (script: string) =>
  script.replace(/`([^`]*)`|(?:%x|\bqx)\s?[({[<|!/]([^`]*?)[)}\]>|!/]/g, 'system(`$1$2`)');

const python: Wrapper = (args, stdin) => {
  const start = args.indexOf('-m');
  const isModule = start >= 0 && leading(args.slice(0, start), '-W -X').operands.length === 0;
  return isModule ? command(args.slice(start + 1)) : interpreter('-c', '-W -X')(args, stdin);
};

const node: Wrapper = (args, stdin) =>
  interpreter('-e --eval -p --print', '-r --require --import --loader --env-file --tsconfig -P --project')(
    args.map((arg) => (arg === '-pe' ? '-p' : arg)),
    stdin,
  );

const env: Wrapper = (args) => {
  const options = leading(args, '-u --unset -C --chdir -S --split-string');
  const [split] = options.values('-S --split-string');
  return split
    ? shell([split, ...options.operands].join(' '))
    : command(options.operands, options.values('-C --chdir')[0]);
};

const sudo: Wrapper = (args, stdin) => {
  const options = leading(args, '-u -g -h -p -C -D -R -T -U --user --group --host --prompt --chdir');
  if (options.operands.length === 0 && options.has('-s -i')) return shell(stdin);
  return command(options.operands, options.values('-D --chdir')[0]);
};

const xargs: Wrapper = (args, stdin = RUNTIME) => {
  const options = leading(args, '-a -d -E -I -J -L -n -P -s -j --max-args --max-procs --delimiter --arg-file --jobs');
  const [mark] = options.values('-I -J');
  if (options.operands.length === 0) return [];
  // It takes quotes away, and what prints may have read a backslash.
  const given = stdin.length > 1000 || stdin.includes('\\') ? RUNTIME : stdin.trim().replace(/['"]/g, '');
  if (!mark) return command([...options.operands, ...given.split(/\s+/)]);
  return given.split('\n').flatMap((line) => command(options.operands.map((word) => word.replaceAll(mark, line))));
};

const FIND_ACTIONS = names('-exec -execdir -ok -okdir -x -X --exec --exec-batch');

/** What `find` is told to start, and its other words. */
export function splitFind(args: string[]): { own: string[]; started: string[][] } {
  const own: string[] = [];
  const started: string[][] = [];
  let open: string[] | undefined;
  for (const arg of args) {
    if (open && (arg === ';' || (arg === '+' && open.at(-1) === '{}'))) open = undefined;
    else if (open) open.push(arg);
    else {
      own.push(arg);
      if (FIND_ACTIONS.has(arg)) {
        open = [];
        started.push(open);
      }
    }
  }
  return { own, started };
}

const find: Wrapper = (args) => {
  const name = args.indexOf('-name');
  const found = `${args[0]}/${name < 0 ? RUNTIME : args[name + 1]}`;
  return splitFind(args).started.flatMap(([program = '', ...words]) =>
    command([program === '{}' ? RUNTIME : program, ...words].map((word) => word.replaceAll('{}', found))),
  );
};

const npx: Wrapper = (args) => {
  const options = leading(args, '-p --package -c --call -w --workspace --from --with');
  return [...shell(options.values('-c --call')[0]), ...command(options.operands)];
};

export const PACKAGE_OPTIONS = '-C --prefix --cwd --dir -w --workspace -F --filter';
/** Their own verbs; any other word names a script of the package or a program. */
const PACKAGE_VERBS = names(`add install i ci remove rm uninstall un update up upgrade view info show why list ls search
  test t link unlink init create outdated audit pack publish config cache store help`);

const packageManager: Wrapper = (args, stdin) => {
  // To pnpm, -w is the workspace's root and takes no value.
  const [verb = '', ...rest] = leading(args, PACKAGE_OPTIONS.replace(' -w ', ' ')).operands;
  if (verb === 'workspace') return packageManager(rest.slice(1), stdin);
  if (['exec', 'dlx', 'x', 'run', 'run-script'].includes(verb)) return npx(rest, stdin);
  return !verb || PACKAGE_VERBS.has(verb) ? [] : command([verb, ...rest]);
};

export const CONTAINER_OPTIONS = `-e --env --env-file -u --user -w --workdir -v --volume -p --publish --name --network
  --entrypoint --platform --mount -l --label -f --file --profile --project-name -H --host --context -m --memory`;

const container: Wrapper = (args, stdin) => {
  const [verb, ...rest] = leading(args, CONTAINER_OPTIONS).operands;
  if (verb === 'compose' || verb === 'container') return container(rest, stdin);
  return verb === 'exec' || verb === 'run' ? prefix(CONTAINER_OPTIONS, 1)(rest, stdin) : [];
};

const ssh: Wrapper = (args, stdin) => {
  const valued = '-b -c -D -E -e -F -i -J -L -l -m -O -o -p -R -S -W';
  const afterHost = leading(args, valued).operands.slice(1);
  return shell(leading(afterHost, valued).operands.join(' ') || stdin);
};

const withScriptOption: Wrapper = (args) =>
  shell(parseOptions(args, '-c --command --run').values('-c --command --run')[0]);

const git: Wrapper = (args) => {
  const [verb, ...rest] = leading(args, GLOBAL_OPTIONS).operands;
  if (verb === 'submodule' && rest.includes('foreach'))
    return shell(leading(rest.slice(rest.indexOf('foreach') + 1)).operands.join(' '));
  if (verb === 'bisect' && rest[0] === 'run') return command(rest.slice(1));
  return verb === 'rebase' ? parseOptions(rest, '-x --exec').values('-x --exec').flatMap(shell) : [];
};

/** A framework's console runs the code behind its verb. */
const appConsole: Wrapper = ([verb = '', ...rest], stdin) => {
  if (!/^(runner|r|console|c|shell|shell_plus|tinker)$/.test(verb)) return [];
  const options = parseOptions(rest, '-c --command --execute -e');
  const text = options.values('-c --command --execute')[0] ?? options.operands[0] ?? stdin;
  return text ? [{ kind: 'code', text }] : [];
};

const TABLE: [programs: string, wrapper: Wrapper][] = [
  ['sh bash zsh dash ksh ash fish', posixShell],
  ['powershell pwsh cmd', windowsShell],
  ['source .', (args, stdin) => posixShell(args.slice(0, 1), stdin)],
  ['eval iex invoke-expression', (args) => shell(args.join(' '))],
  ['trap', (args) => shell(leading(args).operands[0])],
  ['alias', (args) => args.flatMap((arg) => shell(arg.slice(arg.indexOf('=') + 1)))],
  ['watch parallel', (args) => shell(leading(args, '-n --interval -j --jobs').operands.join(' '))],
  ['concurrently', (args) => parseOptions(args, '-n --names -c').operands.flatMap(shell)],
  ['su runuser script nix-shell', withScriptOption],
  ['ssh', ssh],
  [
    'vagrant fly flyctl gcloud',
    (args) =>
      args.includes('ssh') ? parseOptions(args, '-c -C --command').values('-c -C --command').flatMap(shell) : [],
  ],
  ['rails manage.py django-admin artisan', appConsole],
  ['java', (args) => (args.includes('-jar') ? command(args.slice(args.indexOf('-jar') + 1)) : [])],
  ['git', git],
  ['awk gawk', (args) => args.filter((arg) => arg.includes('system(')).map((text) => ({ kind: 'code', text }))],
  [
    'tmux',
    (args) =>
      /^(new|split)/.test(args[0] ?? '') ? shell(parseOptions(args.slice(1), '-s -n -c -t').operands.join(' ')) : [],
  ],
  ['python py pypy', python],
  ['node nodejs tsx ts-node', node],
  ['bun', (args, stdin) => (/^(-e|-p|--eval)$/.test(args[0] ?? '') ? node : packageManager)(args, stdin)],
  [
    'deno',
    (args, stdin) => (args[0] === 'eval' ? node(['-e', ...args.slice(1)], stdin) : afterVerb('run task')(args, stdin)),
  ],
  ['perl ruby', interpreter('-e -E', '-I -M -r', quotesAsCalls)],
  ['php', interpreter('-r', '-d -S', quotesAsCalls)],
  ['sudo doas', sudo],
  ['env cross-env', env],
  ['command', (args) => (leading(args).has('-v -V') ? [] : prefix()(args, undefined))],
  ['builtin nohup setsid busybox shx unbuffer chronic caffeinate xvfb-run corepack', prefix()],
  ['exec time nice ionice stdbuf strace', prefix('-a -n -c -o -f -e')],
  ['timeout', prefix('-s -k --signal --kill-after', 1)],
  ['chroot taskset', prefix('', 1)],
  ['flock', (args, stdin) => (args[1] === '-c' ? shell(args[2]) : prefix('-w -E', 1)(args, stdin))],
  ['dotenv env-cmd', (args, stdin) => (args.includes('--') ? afterDashes : prefix('-e -f'))(args, stdin)],
  ['xargs', xargs],
  ['find fd', find],
  ['npx pnpx bunx uvx', npx],
  ['npm', afterVerb('exec x run run-script', PACKAGE_OPTIONS, npx)],
  ['pnpm yarn', packageManager],
  [
    'bundle poetry pipenv uv pdm hatch pipx conda rye composer heroku railway',
    afterVerb('exec run', '-n -a --app --with --project --env-file'),
  ],
  ['go', afterVerb('run')],
  ['docker podman docker-compose nerdctl', container],
  ['kubectl oc doppler op aws-vault mise dotenvx infisical', afterDashes],
];

const WRAPPERS = byProgram(TABLE);

/** These do more than run others, and are judged by their own words too. */
const ALSO_ACTS = names('rails artisan');

export const isWrapper = (program: string) => WRAPPERS.has(program) && !ALSO_ACTS.has(program);

export const unwrap = (program: string, args: string[], stdin: string | undefined): Inner[] =>
  WRAPPERS.get(program)?.(args, stdin) ?? [];
