import { AGENT_TOOLS } from '../../common/agent-tools';
import type { MachineSetupCommands } from '../../common/api/machines';
import { isLoopback } from '../core/config';
import { quote, type WorkerDownload } from './worker-download';

const PATH_LINE = 'export PATH="$HOME/.local/bin:$HOME/.opencode/bin:$PATH"';

/** What `install.sh` does, to be pasted step by step. No step may end or change the person's shell beyond its PATH. */
function manualSteps({ archiveUrl, archiveSha256 }: WorkerDownload, access: string): MachineSetupCommands['manual'] {
  const steps = {
    'Add ~/.local/bin to PATH': [
      'mkdir -p ~/.local/bin && touch ~/.bashrc',
      PATH_LINE,
      'for file in ~/.bashrc ~/.profile ~/.zshrc; do',
      `  [ ! -f "$file" ] || grep -qF .local/bin "$file" || printf '\\n%s\\n' ${quote(PATH_LINE)} >> "$file"`,
      'done',
    ],
    'Install the agent CLIs': [
      'script=$(mktemp)',
      ...Object.values(AGENT_TOOLS).map(
        ({ installer: [url, shell] }) => `curl -fsSL -o "$script" ${url} && ${shell} "$script" < /dev/null`,
      ),
      'rm -f "$script"',
      'command -v cursor || ! command -v agent || ln -sf "$(command -v agent)" ~/.local/bin/cursor',
    ],
    'Install the Nuvra CLI': [
      '(',
      '  mkdir -p ~/.local/share/nuvra/worker && cd ~/.local/share/nuvra/worker &&',
      `  curl -fsSL -o worker.tar.gz ${quote(archiveUrl)} &&`,
      `  echo '${archiveSha256}  worker.tar.gz' |`,
      '    if command -v sha256sum > /dev/null; then sha256sum -c -; else shasum -a 256 -c -; fi &&',
      '  tar -xzf worker.tar.gz && rm worker.tar.gz &&',
      '  { npm install --no-fund --no-audit --no-package-lock --ignore-scripts || true; } &&',
      '  prefix=$(npm prefix -g) && { mkdir -p "$prefix" 2> /dev/null || true; } &&',
      '  if [ -w "$prefix/lib" ] || [ -w "$prefix" ]; then elevate=env; else elevate=sudo; fi &&',
      '  $elevate npm install -g --install-links=false --no-fund --no-audit "$PWD"',
      ')',
    ],
    'Connect this machine': [`nuvra connect ${access}`],
    'Install the background service': ['nuvra service install'],
    'On Linux, keep it running after logout': ['sudo loginctl enable-linger "$(id -un)"'],
  };
  return Object.entries(steps).map(([title, lines]) => ({ title, command: lines.join('\n') }));
}

/**
 * A stock image with the volume as its home. The token is used only by a new container without a credential: a revoked
 * one that is restarted must not come back with what is left of a fleet's token.
 */
function dockerCommand({ installerUrl }: WorkerDownload, access: string): string {
  const script = [
    PATH_LINE,
    'if ! command -v nuvra > /dev/null; then',
    `  [ -s ~/.config/plove/machine.json ] || set -- ${access}`,
    `  curl -fsSL -o ~/install.sh ${quote(installerUrl)} && sh ~/install.sh --no-service "$@" || exit`,
    'fi',
    'exec nuvra start',
  ].join('\n');
  return [
    'docker run -d --init --name nuvra-worker --restart unless-stopped \\',
    `  -v nuvra-work:/root -e IS_SANDBOX=1 node:22 sh -c ${quote(`\n${script}`)}`,
  ].join('\n');
}

/** The three ways to set a machine up. The token carries the machine's name, so that no name enters a command. */
export function setupCommands(download: WorkerDownload, token: string): MachineSetupCommands {
  const access = `--token ${quote(token)} --server ${quote(download.serverUrl)}`;
  return {
    script: `curl -fsSL ${quote(download.installerUrl)} | sh -s -- ${access}`,
    manual: manualSteps(download, access),
    docker: dockerCommand(download, access),
  };
}

/** A warning for commands whose addresses lead every other computer to itself. */
export function reachNote({ installerUrl, serverUrl }: WorkerDownload): string | undefined {
  const hosts = [installerUrl, serverUrl].map((url) => new URL(url).hostname);
  if (!hosts.some((host) => isLoopback(host) || host === '0.0.0.0' || host === '[::]')) return undefined;
  return 'Only the computer that runs this server can connect until the server has an address that others reach. Whoever runs it sets one with NUVRA_SERVER_HOST and PLOVE_WEB_URL.';
}
