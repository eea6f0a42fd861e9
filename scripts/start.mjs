// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { letRunningAppEnd } from './running-app.mjs';
import { endWithNpm, ensureBrowser, ensureBuild, ensurePackages, isReady, say } from './setup.mjs';

endWithNpm();
// Named before the minutes that the packages take.
process.env.NUVRA_BROWSER = await ensureBrowser();
if (!(await isReady())) {
  const onTaken = () => say('Nuvra is running. Its window offers to restart into the new version.');
  if (!(await letRunningAppEnd({ onTaken }))) {
    say('The running Nuvra stays as it is. Quit it and start again to get the new version.');
    process.exit();
  }
}
await ensurePackages();
// Meanwhile comes what the app loads first.
await Promise.all([ensureBuild(), import('node:http'), import('better-sqlite3')]);
await launch(import.meta.filename);
if (!process.exitCode) say('Nuvra is running.');
