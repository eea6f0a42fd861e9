// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { letRunningAppEnd, readNamedServer } from './running-app.mjs';
import { endWithNpm, ensureBrowser, say } from './setup.mjs';
import { clearPlainBuild, DIST, ensureVersion, hasPlainBuild } from './versions.mjs';

endWithNpm();
readNamedServer();
// Named before the minutes that the packages take.
await ensureBrowser();
// Meanwhile comes what the app loads first.
const [version] = await Promise.all([ensureVersion({ orFormer: true }), import('node:http')]);
if (hasPlainBuild() && version !== DIST) {
  // One of that time offers a new version only when it is asked in this way, and has to end before this one starts.
  const onTaken = () => say('Nuvra is running. Its window offers to restart into the new version.');
  const onSilence = () => say('Nuvra is running and doesn’t answer. This start waits until it has ended.');
  if (!(await letRunningAppEnd({ onTaken, onSilence }))) {
    say('The running Nuvra stays as it is. Quit it and start again to get the new version.');
    process.exit();
  }
  await clearPlainBuild();
}
await launch(import.meta.filename, version);
if (!process.exitCode) say('Nuvra is running.');
