// Plain JavaScript: a first start looks for a browser before there is anything to build with.
import { accessSync, constants } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';

const LINUX = [
  'google-chrome-stable',
  'google-chrome',
  'chromium',
  'chromium-browser',
  'microsoft-edge-stable',
  'microsoft-edge',
];
const MAC = ['Google Chrome', 'Chromium', 'Microsoft Edge'];
const WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function places(env, platform) {
  if (platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    return MAC.flatMap((name) => folders.map((folder) => `${folder}/${name}.app/Contents/MacOS/${name}`));
  }
  if (platform === 'win32') {
    const folders = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA].filter((folder) => folder);
    return WINDOWS.flatMap((program) => folders.map((folder) => `${folder}\\${program}`));
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  return LINUX.flatMap((name) => folders.map((folder) => join(folder, name)));
}

/** The installed browser that draws the windows; NUVRA_BROWSER names another one. Fails with a sentence. */
export function findBrowser(env = process.env, platform = process.platform) {
  if (env.NUVRA_BROWSER) {
    if (isProgram(env.NUVRA_BROWSER)) return env.NUVRA_BROWSER;
    throw new Error(`NUVRA_BROWSER names ${env.NUVRA_BROWSER}, which is no program that can be started.`);
  }
  const found = places(env, platform).find(isProgram);
  if (found) return found;
  throw new Error('Nuvra draws its windows with Chromium, Chrome or Edge. Install one of them and start again.');
}
