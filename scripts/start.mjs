// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { letRunningAppEnd, readNamedServer, runningServer } from './running-app.mjs';
import {
  ALL_PARTS,
  canStartAsBefore,
  endWithNpm,
  ensureBrowser,
  ensureBuild,
  ensurePackages,
  isReady,
  replacesShared,
  say,
  stop,
} from './setup.mjs';

endWithNpm();
readNamedServer();
// Named before the minutes that the packages take.
await ensureBrowser();
let getsReady = true;
if (!(await isReady())) {
  const onTaken = () => say('Nuvra is running. Its window offers to restart into the new version.');
  const onSilence = () => say('Nuvra is running and doesn’t answer. This start waits until it has ended.');
  if (!(await letRunningAppEnd({ onTaken, onSilence }))) {
    say('The running Nuvra stays as it is. Quit it and start again to get the new version.');
    process.exit();
  }
  // The app's own has ended with it, so others may be at work on this one.
  const server = replacesShared() && (await runningServer());
  if (server) {
    getsReady = false;
    if (!canStartAsBefore()) stop(`The server at ${server} runs from files that must be made anew. Stop it first.`);
    say(`The server at ${server} stays as it is, and Nuvra with it. Stop both and start again to get the new version.`);
  }
}
if (getsReady) getsReady = await ensurePackages({ former: ALL_PARTS });
// Meanwhile comes what the app loads first.
await Promise.all([getsReady && ensureBuild(), import('node:http'), import('better-sqlite3')]);
await launch(import.meta.filename);
if (!process.exitCode) say('Nuvra is running.');
