// Sets up and runs the workspace server alone, for a computer that needs neither a screen nor a browser.
import { runningServer } from './running-app.mjs';
import { endWithNpm, ensureBuild, ensurePackages, isReady, say } from './setup.mjs';

endWithNpm();
const running = (await isReady()) ? null : await runningServer();
if (running) {
  say(`The server at ${running} stays as it is. Stop it and start again to get the new version.`);
  process.exit();
}
await ensurePackages();
await ensureBuild({ only: 'node' });
await import('../dist/node/server.js');
