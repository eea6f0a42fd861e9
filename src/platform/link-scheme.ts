import { join } from 'node:path';
import { desktopEntry, plainCommand, RESERVED, writeIfChanged, xdgFolder } from './desktop-entry';
import { runCommand } from './run-command';
import { withoutConsole } from './without-console';

export interface LinkSchemeOptions {
  name: string;
  appId: string;
  scheme: string;
  /** The command line that a link is added to. */
  relaunch: string[];
  /** The per-user folder of the application's files. */
  userData: string;
  icon?: string;
}

async function registerOnLinux({ name, appId, scheme, relaunch, userData, icon }: LinkSchemeOptions): Promise<void> {
  const folder = join(xdgFolder('XDG_DATA_HOME', '.local/share'), 'applications');
  const type = `x-scheme-handler/${scheme}`;
  const command = plainCommand(relaunch, userData);
  const entry = desktopEntry({ name, appId, command: [...command, '%u'], icon, extra: { MimeType: `${type};` } });
  writeIfChanged(join(folder, `${appId}.desktop`), entry);
  // Only some desktops keep a list of their own; where this tool is missing, nothing needs it.
  await runCommand('update-desktop-database', [folder]).catch(() => {});
  await runCommand('xdg-mime', ['default', `${appId}.desktop`, type]);
  // A home with a blank leaves quotes, which some openers can't read: nobody may count on links then.
  if (command.some((part) => RESERVED.test(part))) throw new Error(`${command.join(' ')} needs quotes.`);
}

async function registerOnWindows({ name, scheme, relaunch }: LinkSchemeOptions): Promise<void> {
  const key = `HKCU\\Software\\Classes\\${scheme}`;
  // A bare percent sign would be filled with a piece of the link.
  const program = withoutConsole(relaunch).map((part) => part.replaceAll('%', '%%'));
  const command = [...program, '%1'].map((part) => `"${part}"`).join(' ');
  await runCommand('reg', ['add', key, '/ve', '/d', `URL:${name}`, '/f']);
  await runCommand('reg', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
  await runCommand('reg', ['add', `${key}\\shell\\open\\command`, '/ve', '/d', command, '/f']);
}

/** Makes the application the one that opens links of its scheme. Fails with a sentence where it can't. */
export async function registerLinkScheme(options: LinkSchemeOptions, platform = process.platform): Promise<void> {
  const { name, scheme } = options;
  if (platform === 'darwin') {
    throw new Error(`macOS hands ${scheme}: links to installed applications only, so they don't open ${name} here.`);
  }
  try {
    await (platform === 'win32' ? registerOnWindows(options) : registerOnLinux(options));
  } catch {
    throw new Error(`${name} could not be made the program that opens ${scheme}: links.`);
  }
}
