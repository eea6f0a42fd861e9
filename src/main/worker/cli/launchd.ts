import { homedir } from 'node:os';
import { join } from 'node:path';
import { execCli } from '../process';
import type { ServiceManager } from './service-manager';

const LABEL = 'app.nuvra.worker';

const escaped = (text: string) => text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
const string = (text: string) => `<string>${escaped(text)}</string>`;

export function launchd(): ServiceManager {
  const file = join(homedir(), 'Library', 'LaunchAgents', `${LABEL}.plist`);
  const domain = `gui/${process.getuid?.()}`;
  const launchctl = async (...args: string[]) => void (await execCli('launchctl', args, { timeout: 60_000 }));
  return {
    file,
    describe: ({ command, env, logFile, credentialFile }) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
<dict>
  <key>Label</key>${string(LABEL)}
  <key>ProgramArguments</key><array>${command.map(string).join('')}</array>
  <key>EnvironmentVariables</key><dict>${Object.entries(env)
    .map(([name, value]) => `<key>${name}</key>${string(value)}`)
    .join('')}</dict>
  <key>KeepAlive</key><dict><key>PathState</key><dict><key>${escaped(credentialFile)}</key><true/></dict></dict>
  <key>StandardOutPath</key>${string(logFile)}
  <key>StandardErrorPath</key>${string(logFile)}
</dict>
</plist>
`,
    check: () =>
      launchctl('print-disabled', domain).catch(() => {
        throw new Error("A launch agent needs this user to be logged in at the Mac's screen.");
      }),
    enable: () => launchctl('bootstrap', domain, file),
    disable: () => launchctl('bootout', `${domain}/${LABEL}`),
  };
}
