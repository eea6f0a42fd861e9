import { isFileProgram } from './files';
import { DELETES_RECORDS, isDestructiveSql } from './inline-code';
import { byProgram, names, parseOptions, RUNTIME } from './options';
import { isDangerousRequest, methodOf } from './requests';
import type { SimpleCommand } from './simple-command';
import { CONTAINER_OPTIONS, isWrapper, PACKAGE_OPTIONS } from './wrappers';

type Rule = (command: SimpleCommand) => boolean;

const always: Rule = () => true;
const never: Rule = () => false;
const withArg =
  (pattern: RegExp): Rule =>
  ({ args }) =>
    args.some((arg) => pattern.test(arg));
const either =
  (...rules: Rule[]): Rule =>
  (command) =>
    rules.some((rule) => rule(command));

/** The first operands as one line, such as "pr merge 12". Texts with blanks are no verbs. */
const verbsOf = (args: string[], valued = '', count = 4) =>
  parseOptions(args, valued)
    .operands.slice(0, count)
    .map((word) =>
      word.length > 100 || /\s/.test(word) ? '_' : word.replace(/(?<=[a-z])(?=[A-Z])/g, '-').toLowerCase(),
    )
    .join(' ');

const withVerbs =
  (pattern: RegExp, valued = ''): Rule =>
  ({ args }) =>
    pattern.test(verbsOf(args, valued));

const DESTROYS = /(^|[ :])(delete|del|destroy|rm|rb|rmi|remove|uninstall|prune|purge|terminate|drop|reset)($|[ -])/;
const CHANGES_SECRETS =
  /(^|[ :])(secrets?|variables?|vars|env|config(?=:)|ssh-key|deploy-key|gpg-key)[ :](versions )?(set|unset|add|create|put|update|edit|import|push|bulk|upload)\b|(^| )(put|create|update|rotate)-(secret|parameter|access-key)/;
const SHOWS_SECRETS = /get-secret-value|print-\w+-token|secrets versions access|keyvault secret show/;
const CLOUD_OPTIONS = `-n --namespace --context --kubeconfig -l --selector -o --output --profile --region --project -a --app
  -g --resource-group --name -f --query -c --endpoint-url`;

const cloud: Rule = (command) => {
  const end = command.args.indexOf('--');
  const verbs = verbsOf(end < 0 ? command.args : command.args.slice(0, end), CLOUD_OPTIONS);
  if (SHOWS_SECRETS.test(verbs)) return true;
  if (/^get secrets?\b/.test(verbs)) return command.args.some((arg) => /^(-o|--output)/.test(arg));
  if (/^(get|describe|logs|explain|auth can-i|run)( |$)/.test(verbs)) return false;
  return (
    DESTROYS.test(verbs) ||
    CHANGES_SECRETS.test(verbs) ||
    /^((create|edit|patch) secret|drain |configure( set|$)|db push|sync )|migrations? (up|apply|repair)/.test(verbs) ||
    command.args.some((arg) => arg === '--delete' || arg === '--prune' || isDestructiveSql(arg)) ||
    (verbs === 'apply' && command.args.some((arg) => /secrets?\.ya?ml$/.test(arg)))
  );
};

const forge: Rule = ({ args }) => {
  const body = '-f -F --field --raw-field --input';
  const options = parseOptions(args, `-R --repo -X --method -H -q --jq ${body}`);
  const verbs = verbsOf(args, '-R --repo', 2);
  if (options.operands[0] === 'api') return isDangerousRequest(methodOf(options, body), options.operands, args);
  return (
    (!verbs.startsWith('search ') && DESTROYS.test(verbs)) ||
    CHANGES_SECRETS.test(verbs) ||
    options.has('--delete-branch') ||
    /^((pr|mr) (merge|accept)|merge|workflow (run|enable|disable)|auth (login|logout|token|refresh)|repo (sync|archive|edit|rename)|alias set)\b/.test(
      verbs,
    )
  );
};

const http: Rule = ({ program, args }) => {
  if (!/^(curl|wget)$/.test(program)) {
    const [method = '', ...rest] = parseOptions(args).operands;
    return /^[a-z]+$/i.test(method) && isDangerousRequest(method, rest, args);
  }
  const body = `-d --data --data-raw --data-binary --data-urlencode --json -F --form -T --upload-file
    --post-data --post-file --body-data --body-file`;
  const options = parseOptions(args, `-X --request --method -H --header -o -u --url ${body}`);
  return isDangerousRequest(methodOf(options, body), [...options.operands, ...options.values('--url')], args);
};

const container: Rule = ({ args }) => {
  const { operands } = parseOptions(args, CONTAINER_OPTIONS, { untilOperand: true });
  const [first = '', ...rest] = operands;
  if (first === 'compose') return container({ args: rest } as SimpleCommand);
  if (first === 'run')
    return parseOptions(rest, CONTAINER_OPTIONS, { untilOperand: true }).operands.join(' ') === 'migrate';
  if (first === 'up') return parseOptions(rest).operands.some(saysItChanges);
  if (first === 'down') return parseOptions(rest).has('-v --volumes --rmi');
  const hasGroup = /^(container|image|volume|network|system|builder|buildx|secret|stack|service)$/.test(first);
  const verbs = hasGroup ? `${first} ${rest[0]}` : first;
  return DESTROYS.test(verbs) || CHANGES_SECRETS.test(verbs);
};

/** A file of statements can't be seen from here, and is the usual way to migrate by hand. */
const database: Rule = ({ program, args, stdin = '' }) => {
  const inline = '-c --command -e --execute --eval -Q -q --query';
  const options = parseOptions(args, inline.replace(' -q', program === 'psql' ? '' : ' -q'));
  const statements = [
    stdin,
    ...options.values(inline),
    ...(/^(sqlite3?|duckdb)$/.test(program) ? options.operands.slice(1) : []),
  ];
  return (
    args.some((arg) => /^(-f|--file(=.*)?)$/.test(arg)) ||
    statements.some((text) => text.trim() === RUNTIME || /^(\.read|\\i|source) /.test(text)) ||
    [stdin, ...args, ...statements].some(
      (text) =>
        isDestructiveSql(text) ||
        DELETES_RECORDS.test(text) ||
        /\.(remove|deleteOne)\(|^\s{0,9}create (table|(unique )?index) /im.test(text),
    )
  );
};

const keyValueStore: Rule = ({ args, stdin = '' }) =>
  [stdin, ...args].some((text) => /^(flushall|flushdb|del|unlink)( |$)/im.test(text));

/** What only tells where the migrations stand. */
const LOOK = '(status|list|show|current|history|heads|info|check|validate|verify|version|diff|pending|help|lint)';
const LOOKS = new RegExp(`(^|[ :_-])${LOOK}($|[ :._-])`);
/** Such a word counts only where it rules the line: "migrate:status" and "test:migrate" look, "migrate:test" migrates. */
const ONLY_LOOKS = [
  new RegExp(`(migrate|migrations?|flyway|liquibase)[ :_-]${LOOK}($|[ :._-])`),
  new RegExp(`^(\\S+ )?(${LOOK}|test)($|[ :._-])|[._](test|spec)\\.`),
];
const MIGRATES = [
  /(^|[ :._-])(migrate|makemigrations|migrator)($|[ :._-])|^migrations?$|\b(flyway|liquibase)[:-]/,
  /(^|[ :_-])migrations?[ :._-](run|up|down|latest|deploy|apply|revert|rollback|generate|create|add|remove|fresh|exec)/,
  /(^| )(run|apply|make)[:_-]?migrations?\b|(^| )(reset|drop|wipe)[:_-]?(db|database)\b/,
  /(^|[ :])(db|database|schema|ecto|prisma|drizzle)[ :._-]((test|dev|prod):)?(push|deploy|rollback|setup|prepare|upgrade|downgrade|update|sync|execute)/,
  /(^|[ :])(db|database|schema|ecto|prisma|drizzle)[ :._-](\w+:)?(reset|drop|wipe|purge|truncate|schema:load|seed:undo)/,
];

const TASK_OPTIONS = '-C -f -e -c --config --env --schema --settings --project -d -m -n --name';

const saysItChanges = (line: string) =>
  MIGRATES.some((pattern) => pattern.test(line)) ||
  CHANGES_SECRETS.test(line) ||
  /credentials:edit|key:generate/.test(line);

/** Task runners, frameworks and the project's own scripts say what they do by their name or their first words. */
const byItsWords: Rule = ({ path, program, args }) => {
  const verbs = verbsOf(args, TASK_OPTIONS, 3)
    .split(' ')
    .filter((word) => !/\/|\.(md|txt|log|json|html)$/.test(word));
  // A script's name may be written like "dbMigrate".
  const name = /^\w+$/.test(path) ? verbsOf([path]) : program.slice(0, 100);
  const line = [name, ...verbs].join(' ').trim();
  return (
    (saysItChanges(line) || /(^|\/)(migrations?|migrate)\//.test(path)) &&
    !ONLY_LOOKS.some((pattern) => pattern.test(line))
  );
};

/** Each word is a task of its own. */
const byEachTask: Rule = (command) =>
  parseOptions(command.args, TASK_OPTIONS).operands.some((task) => byItsWords({ ...command, args: [task] }));

const migrationTool: Rule = ({ args }) => {
  const verbs = verbsOf(args, '-m --message --name');
  return !LOOKS.test(verbs) || /(^| )(up|down|upgrade|downgrade|rollback|stamp)( |$)/.test(verbs);
};

const TABLE: [programs: string, rule: Rule][] = [
  // Deletes
  [
    `rm rmdir unlink shred srm truncate wipefs mkfs rimraf del del-cli erase rd trash trash-put trash-empty remove-item ri
     clear-content dropdb dropuser userdel shutdown reboot halt poweroff`,
    always,
  ],
  ['find', withArg(/^-delete$/)],
  ['rsync tar', withArg(/^--(del|delete(-\w+)?|remove-(source-)?files)$/)],
  ['dd', withArg(/^of=(?!\/dev\/null$)/)],
  ['cp mv', ({ args }) => args.includes('/dev/null')],
  ['crontab', ({ args }) => !parseOptions(args, '-u').has('-l')],
  // By such a name it ends everybody’s programs, and Nuvra’s own.
  ['pkill killall', withArg(/^(node|python3?|java|ruby|bun|deno|bash|zsh|sh|electron|claude|codex|opencode)$/)],
  ['svn hg', withVerbs(/^(delete|del|rm|remove|purge|revert|strip)\b/)],
  ['gio', withVerbs(/^(trash|remove) /)],
  ['docker podman docker-compose nerdctl', container],
  [
    `kubectl oc helm aws gcloud gsutil bq az heroku fly flyctl vercel netlify wrangler firebase supabase railway doctl rclone
     s3cmd mc eksctl kind minikube vagrant serverless sls sam cdk doppler op infisical turso mysqladmin`,
    cloud,
  ],
  [
    'terraform tofu terragrunt pulumi',
    either(withVerbs(DESTROYS), withVerbs(/^(run-all )?(apply|up)\b/), withArg(/^--secret$/)),
  ],
  ['curl wget http https xh', http],
  // Databases and migrations
  ['psql pgcli mysql mariadb sqlite sqlite3 duckdb sqlcmd clickhouse-client cqlsh cockroach mongo mongosh', database],
  ['redis-cli valkey-cli', keyValueStore],
  ['pg_restore mongorestore', withArg(/^(-c|--clean|--drop)$/)],
  [
    'alembic flyway liquibase goose dbmate sqitch migrate db-migrate node-pg-migrate migrate-mongo aerich yoyo phinx',
    migrationTool,
  ],
  ['drizzle-kit atlas', withVerbs(/(^| )(push|migrate$|drop|apply|clean)/)],
  [
    'manage.py django-admin',
    ({ args }) =>
      /^(flush|reset_db|migrate|makemigrations)\b/.test(verbsOf(args, '--settings')) &&
      !parseOptions(args).has('--plan --check'),
  ],
  ['make rake gradle gradlew run-s run-p npm-run-all', byEachTask],
  // Merges, releases and secrets
  ['gh glab hub', forge],
  [
    'npm pnpm yarn bun',
    withVerbs(
      /^(npm )?(publish|unpublish|login|adduser|token (create|revoke)|(config )?set \S*_auth)/,
      PACKAGE_OPTIONS,
    ),
  ],
  [
    'cargo gem twine poetry uv',
    withVerbs(/^(publish|push|upload|yank|login)\b|^run migrate$|^sqlx (migrate (run|revert)|database (drop|reset))/),
  ],
  ['vault', withVerbs(/^(kv )?(get|read|put|patch|write|delete|destroy|metadata delete)\b/)],
  ['security', withVerbs(/-password\b|keychain/)],
  ['dotenvx dotenv', withVerbs(/^(set|unset|encrypt|decrypt)\b/)],
  ['ssh-keygen', ({ args }) => !parseOptions(args, '-f -t -C -N -b').has('-l -F -y')],
  ['ansible-vault passwd chpasswd ssh-copy-id', always],
  // Whatever these are given is a text, a name or a file to look at.
  [
    `= for echo printf ls ll dir tree stat file wc du df cd pushd mkdir test [ which type whereis man help tldr basename dirname
     realpath readlink export unset read pgrep ps kill sleep ack pip apt apt-get brew pytest vitest jest mocha rspec
     phpunit playwright tsc ruff mypy black flake8 pylint shellcheck say logger tr info apropos whatis hash
     md5sum sha1sum sha256sum shasum cloc`,
    never,
  ],
];

const RULES = byProgram(TABLE);

const OFTEN_STARTED =
  names(`rm rimraf shred find git gh sh bash sudo env npx npm pnpm yarn node python python3 php bundle
  rails rake make alembic psql mysql docker kubectl terraform`);

/** No table knows every program that starts another. An unknown one is taken to start the known one among its words. */
export function startedByUnknown({ program, args }: SimpleCommand): string[] | null {
  if (RULES.has(program) || isWrapper(program) || isFileProgram(program)) return null;
  const start = args.findIndex((arg, index) => OFTEN_STARTED.has(arg) && !/^--./.test(args[index - 1] ?? ''));
  return start >= 0 && start < args.length - 1 ? args.slice(start) : null;
}

const onlyAsks = (args: string[]) =>
  /^--(help|version)$/.test(args.at(-1) ?? '') && args.slice(0, -1).every((arg) => !arg.startsWith('-'));

/** Whether a program with these arguments deletes, migrates, merges or changes secrets. Git has rules of its own. */
export function isDangerousProgram(command: SimpleCommand): boolean {
  const { program, args } = command;
  if (onlyAsks(args)) return false;
  const rule = RULES.get(program.startsWith('mkfs.') ? 'mkfs' : program);
  if (rule !== always && args.some((arg) => /^--(dry-?run(=(client|server|true))?|pretend)$/.test(arg))) return false;
  if (rule) return rule(command);
  return !isWrapper(program) && !isFileProgram(program) && byItsWords(command);
}
