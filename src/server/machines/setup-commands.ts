import { posixShellQuote } from '../../main/worker/process';
import type { ServerContext } from '../core/app';
import { conflict } from '../core/failure';

/** A value as one word of a shell's command line. */
const quote = (value: string) => (/^[\w@%+=:,./-]+$/.test(value) ? value : posixShellQuote(value));

/** The command lines that set a machine up, by the ways that the app offers. */
export function setupCommands(ctx: ServerContext, token: string) {
  const cli = ctx.config.cliPackage;
  if (!cli) {
    throw conflict(
      'This server offers no command-line worker yet. Computers with the Nuvra app connect by themselves.',
    );
  }
  const access = `--token ${quote(token)} --server ${quote(ctx.serverUrl())}`;
  const tools = [
    'curl -fsS https://cursor.com/install | bash',
    'curl -fsSL https://claude.ai/install.sh | bash',
    'curl -fsSL https://opencode.ai/install | bash',
    'npm install -g @openai/codex',
  ].join('\n');
  const path = 'export PATH="$HOME/.local/bin:$HOME/.opencode/bin:$PATH"';
  const worker = `npm install -g ${quote(cli)}\nnuvra connect ${access}`;
  const inContainer = [path, tools, `npm install -g ${quote(cli)}`]
    .concat(`[ -s ~/.config/plove/machine.json ] || nuvra connect ${access}`, 'exec nuvra start')
    .join('\n');
  return {
    script: `curl -fsSL ${quote(`${ctx.webUrl()}/install.sh`)} | sh -s -- ${access}`,
    manual: [
      { title: 'Put the tools’ folders on PATH', command: `${path}\necho ${quote(path)} >> ~/.profile` },
      { title: 'Install the agent tools', command: tools },
      { title: 'Install and connect the Nuvra worker', command: worker },
      { title: 'Start it with the computer', command: 'nuvra service install' },
    ],
    docker: `docker run -d --name nuvra-worker --restart unless-stopped -v nuvra-work:/root node:22 bash -c ${quote(inContainer)}`,
  };
}

/** What `/install.sh` answers: the steps above in one go. */
export function installScript(cliPackage: string | null): string {
  if (!cliPackage) {
    return '#!/bin/sh\necho "error: this Nuvra server offers no command-line worker yet." >&2\nexit 1\n';
  }
  return `#!/bin/sh
# Connects this computer to Nuvra: sh -s -- --token TOKEN [--server URL] [--name NAME]
set -eu
if ! command -v npm >/dev/null; then
  echo "error: Node.js 20 or newer is required." >&2
  exit 1
fi
npm install -g --no-fund --no-audit ${quote(cliPackage)}
nuvra connect "$@"
nuvra service install
`;
}
