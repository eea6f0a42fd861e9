import { rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { desktopEntry, writeIfChanged, xdgFolder } from './desktop-entry';
import { runCommand } from './run-command';
import { withoutConsole } from './without-console';

const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

const XML_NAMES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
const xml = (text: string) => text.replace(/[&<>]/g, (character) => XML_NAMES[character]!);

function launchAgent(appId: string, command: string[]): string {
  const args = command.map((part) => `    <string>${xml(part)}</string>`).join('\n');
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>
  <string>${xml(appId)}</string>
  <key>ProgramArguments</key>
  <array>
${args}
  </array>
  <key>RunAtLoad</key>
  <true/>
</dict>
</plist>
`;
}

/** Has the system start the application when the person signs in to the computer, or stops it from doing so. */
export async function setLoginItem(
  open: boolean,
  { name, appId, relaunch }: { name: string; appId: string; relaunch: string[] },
  platform = process.platform,
): Promise<void> {
  if (platform === 'win32') {
    const command = withoutConsole(relaunch)
      .map((part) => `"${part}"`)
      .join(' ');
    if (open) await runCommand('reg', ['add', RUN_KEY, '/v', name, '/d', command, '/f']);
    else await runCommand('reg', ['delete', RUN_KEY, '/v', name, '/f']).catch(() => {});
    return;
  }
  const isMac = platform === 'darwin';
  const file = isMac
    ? join(homedir(), 'Library/LaunchAgents', `${appId}.plist`)
    : join(xdgFolder('XDG_CONFIG_HOME', '.config'), 'autostart', `${appId}.desktop`);
  if (!open) rmSync(file, { force: true });
  else writeIfChanged(file, isMac ? launchAgent(appId, relaunch) : desktopEntry({ name, appId, command: relaunch }));
}
