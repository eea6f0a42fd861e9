import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { APP_NAME } from '../../common/app-name';

/** The private folder of this app in the person's home; it may not exist yet. */
export const getConfigDir = () => join(homedir(), '.config', 'plove');

/** The folder that this system gives an application for one person's files. */
export function userDataFolder(env: NodeJS.ProcessEnv, platform: NodeJS.Platform = process.platform): string {
  const home = homedir();
  if (env.NUVRA_USER_DATA) return env.NUVRA_USER_DATA;
  if (platform === 'darwin') return join(home, 'Library', 'Application Support', APP_NAME);
  if (platform === 'win32') return join(env.APPDATA || join(home, 'AppData', 'Roaming'), APP_NAME);
  const configured = env.XDG_CONFIG_HOME;
  return join(configured && isAbsolute(configured) ? configured : join(home, '.config'), APP_NAME);
}

/** Where Claude Code keeps what is its own, plans for itself among it. */
export const claudeFolder = (env: NodeJS.ProcessEnv): string => env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
