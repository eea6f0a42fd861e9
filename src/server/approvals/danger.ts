import { asRecord, asText, type JsonRecord } from '../../main/worker/events/json';

/** What a call of an agent tool wants to do, whichever way its tool puts it. */
export interface LocalCall {
  /** The shell command, if it is one. */
  command: string;
  /** The files that it writes. */
  paths: string[];
  deletesFiles?: boolean;
}

const PATH_KEYS = ['file_path', 'filePath', 'path', 'target_file', 'notebook_path', 'notebookPath'];
const PATCH_KEYS = ['input', 'patch', 'patchText', 'command'];

export function readCall(input: unknown): LocalCall {
  const fields: JsonRecord = asRecord(input) ?? {};
  const given = fields.command ?? fields.cmd;
  const command = Array.isArray(given) ? given.map(asText).join(' ') : asText(given);
  const named = PATH_KEYS.map((key) => asText(fields[key])).filter(Boolean);
  const patch = PATCH_KEYS.map((key) => asText(fields[key])).join('\n');
  const patched = [...patch.matchAll(/^\*\*\* (?:Add|Update|Delete|Move to)(?: File)?: (.+)$/gm)];
  return {
    command,
    paths: [...new Set([...named, ...patched.map(([, path]) => path!.trim())])],
    deletesFiles: /^\*\*\* Delete File:/m.test(patch),
  };
}

const START = String.raw`(?:^|[\s;&|(\x60"'/])`;
const word = (words: string) => new RegExp(`${START}(?:${words})(?=$|[\\s;&|)"'\\x60])`, 'i');

const COMMANDS: RegExp[] = [
  // Deletes
  word('rm|rmdir|unlink|shred|truncate|dropdb|mkfs\\S*|del|remove-item'),
  /\s-delete\b|\bgit\s+(-\S+\s+|-C\s+\S+\s+)*(clean|filter-branch|filter-repo)\b/i,
  /\bgit\b.*\b(reset\s+.*--hard|branch\s+.*(-D|--delete)|checkout\s+(.*\s)?--?\s|restore\b|stash\s+(drop|clear)|tag\s+-d)/i,
  /\b(drop|truncate)\s+(table|database|schema|view|index|column)\b|\bdelete\s+from\b/i,
  /\b(kubectl|helm|aws|gcloud|az|gh|heroku|fly|docker|podman|terraform|pulumi)\b.*\b(delete|destroy|rm|remove|uninstall|prune|down)\b/i,
  // Migrations
  /\bmigrat(e|ion|ions|or)\b|\b(alembic|flyway|liquibase|goose)\b|\bdb[:\s](push|migrate|rollback|reset|drop)\b/i,
  // CI and secrets
  /\b(gh|glab)\s+(secret|variable|workflow|auth)\b|\bvault\s+(kv|write|delete)\b|\bsecrets?\s+(set|create|put|delete|remove)\b/i,
  /\b(npm|pnpm|yarn|cargo|gem|twine)\s+(publish|push|upload|unpublish)\b/i,
];

/** Branches that others build on. */
const MAIN_BRANCH = /^(main|master|trunk|production|prod|release)$/i;

/** Where a push without a branch may go: to the current one, or to one that the command itself switches to. */
function branchesHere(command: string, currentBranch: string | null): string[] {
  const switches = command.matchAll(/\bgit\s+(?:-\S+\s+|-C\s+\S+\s+)*(?:checkout|switch)\b([^;&|\n]*)/g);
  const named = [...switches].flatMap(([, rest = '']) => rest.split(/[\s'"`)]+/).filter(Boolean));
  // Who doesn't know the branch can't rule main out; "-" is the one before.
  return [currentBranch ?? 'main', ...named.map((name) => (name === '-' ? 'main' : name))];
}

function pushesToMain(command: string, currentBranch: string | null): boolean {
  const here = branchesHere(command, currentBranch);
  for (const [, rest = ''] of command.matchAll(/\bgit\s+(?:-\S+\s+|-C\s+\S+\s+)*push\b([^;&|\n]*)/g)) {
    const words = rest.split(/[\s'"`)]+/).filter(Boolean);
    if (words.some((flag) => /^(-f|-d|--force\S*|--delete|--all|--mirror|--prune)$/.test(flag))) return true;
    const [, ...refs] = words.filter((each) => !each.startsWith('-'));
    const names = (refs.length > 0 ? refs : ['HEAD']).map((ref) =>
      ref
        .replace(/^\+/, '')
        .split(':')
        .at(-1)!
        .replace(/^refs\/heads\//, ''),
    );
    if (names.flatMap((name) => (name === 'HEAD' ? here : name)).some((name) => MAIN_BRANCH.test(name))) return true;
    if (refs.some((ref) => ref.startsWith('+') || ref.startsWith(':'))) return true;
  }
  return /\bgh\s+pr\s+merge\b/.test(command);
}

const FILES: RegExp[] = [
  /(^|\/)(\.github\/(workflows|actions)|\.circleci|\.buildkite|\.woodpecker)\//i,
  /(^|\/)(\.gitlab-ci\.yml|\.travis\.yml|jenkinsfile|azure-pipelines\.yml|bitbucket-pipelines\.yml|codeowners)$/i,
  /(^|\/)(\.env(\.(?!example|sample|template)\S*)?|\.npmrc|\.netrc|\.pgpass|id_(rsa|ed25519|ecdsa)|\S*\.(pem|key|p12|pfx|keystore))$/i,
  /(^|\/)(secrets?|credentials?)(\.\w+)?($|\/)/i,
  /(^|\/)(migrations?|migrate)\/|\.(migration|up|down)\.(sql|ts|js)$/i,
];
const isSensitive = (path: string) => FILES.some((pattern) => pattern.test(path.replaceAll('\\', '/')));

/** Migrations, deletes, pushes to main, changes of CI and secrets. A command is judged by its words: better once too often. */
export function isDangerous({ command, paths, deletesFiles }: LocalCall, currentBranch: string | null): boolean {
  if (deletesFiles || paths.some(isSensitive)) return true;
  if (!command) return false;
  return (
    COMMANDS.some((pattern) => pattern.test(command)) ||
    pushesToMain(command, currentBranch) ||
    command.split(/[\s;&|()<>"'`=]+/).some(isSensitive)
  );
}
