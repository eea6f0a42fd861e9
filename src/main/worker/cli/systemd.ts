import { homedir } from 'node:os';
import { join } from 'node:path';
import { type CliFailure, execCli } from '../process';
import { NOT_CONNECTED_STATUS } from './credential';
import type { ServiceManager } from './service-manager';

const UNIT = 'nuvra-worker.service';

/** A unit file reads "%" as the start of a specifier. */
const literal = (text: string) => text.replaceAll('%', '%%');
const quoted = (text: string) => JSON.stringify(literal(text));

async function systemctl(...args: string[]): Promise<void> {
  // After `su` or `sudo` the variable is missing, and with it the way to the user's manager.
  const env = { XDG_RUNTIME_DIR: `/run/user/${process.getuid?.()}`, ...process.env };
  await execCli('systemctl', ['--user', ...args], { env, timeout: 60_000 }).catch((error: CliFailure) => {
    throw new Error(error.stderr?.trim() || error.message);
  });
}

export const systemd = (): ServiceManager => ({
  file: join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'systemd', 'user', UNIT),
  describe: ({ command, env, logFile, credentialFile }) => `[Unit]
Description=Nuvra worker
ConditionPathExists=${literal(credentialFile)}

[Service]
ExecStart=${command.map((word) => quoted(word).replaceAll('$', () => '$$')).join(' ')}
Environment=${Object.entries(env)
    .map((variable) => quoted(variable.join('=')))
    .join(' ')}
StandardOutput=append:${literal(logFile)}
StandardError=inherit
# A build that runs out of memory must not take the worker and all other runs with it.
OOMPolicy=continue
Restart=always
RestartSec=5
RestartPreventExitStatus=${NOT_CONNECTED_STATUS}

[Install]
WantedBy=default.target
`,
  check: () =>
    systemctl('show-environment').catch((error: Error) => {
      throw new Error(`systemd doesn't run for this user, so there can be no service (${error.message}).`);
    }),
  async enable() {
    await systemctl('daemon-reload');
    await systemctl('enable', '--now', UNIT);
  },
  disable: () => systemctl('disable', '--now', UNIT),
});
