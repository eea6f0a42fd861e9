/**
 * The settings that the menu entry and the login item start the application with, since neither has the environment of
 * the start that wrote them. They travel as arguments, which anybody on the computer can read: none may be a secret.
 */
import { resolve } from 'node:path';

function withoutSecrets(address: string): string {
  if (!URL.canParse(address)) return '';
  const { origin, pathname } = new URL(address);
  return (origin + pathname).replace(/\/+$/, '');
}

const SETTINGS: { flag: string; variable: string; clean?: (value: string) => string }[] = [
  { flag: '--server-url=', variable: 'PLOVE_SERVER_URL', clean: withoutSecrets },
  { flag: '--web-url=', variable: 'PLOVE_WEB_URL', clean: withoutSecrets },
  { flag: '--server-host=', variable: 'NUVRA_SERVER_HOST' },
  { flag: '--server-port=', variable: 'NUVRA_SERVER_PORT' },
  { flag: '--server-data=', variable: 'NUVRA_SERVER_DATA', clean: resolve },
  { flag: '--user-data=', variable: 'NUVRA_USER_DATA', clean: resolve },
  { flag: '--browser=', variable: 'NUVRA_BROWSER', clean: resolve },
  { flag: '--certificates=', variable: 'NODE_EXTRA_CA_CERTS', clean: resolve },
];

export function settingsAsArguments(env: NodeJS.ProcessEnv): string[] {
  return SETTINGS.flatMap(({ flag, variable, clean = String }) => {
    const value = env[variable]?.trim();
    return value ? flag + clean(value) : [];
  });
}

/**
 * The variables that a command line sets. Reading stops at the first other argument: a link comes last, and where the
 * system splits it at quotes or spaces, its pieces must not count.
 */
export function settingsFromArguments(args: string[]): Record<string, string> {
  const variables: Record<string, string> = {};
  for (const argument of args) {
    const setting = SETTINGS.find(({ flag }) => argument.startsWith(flag));
    if (!setting) break;
    variables[setting.variable] = argument.slice(setting.flag.length);
  }
  return variables;
}
