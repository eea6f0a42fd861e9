// Sets up and runs the workspace server alone, for a computer that needs neither a screen nor a browser.
import { isAppRunning, runningServer } from './running-app.mjs';
import { canStartAsBefore, endWithNpm, ensureBuild, ensurePackages, isReady, replacesShared, say } from './setup.mjs';

endWithNpm();
const ready = await isReady();
const running = ready ? null : await runningServer();
if (running) {
  say(`The server at ${running} stays as it is. Stop it and start again to get the new version.`);
  process.exit();
}
// A team waits for its server, so that never depends on whether somebody quits the app.
if (!ready && replacesShared() && canStartAsBefore(['node']) && (await isAppRunning())) {
  say('Nuvra is open and runs from the same files, so the server starts in its former version.');
  say('To get the new one, quit Nuvra, stop the server and start it again.');
} else if (await ensurePackages({ former: ['node'] })) {
  await ensureBuild({ only: 'node' });
}
await import('../dist/node/server.js');
