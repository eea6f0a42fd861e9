// Sets up and runs the workspace server alone, for a computer that needs neither a screen nor a browser.
import { endWithNpm, ensureBuild, ensurePackages } from './setup.mjs';

endWithNpm();
await ensurePackages();
await ensureBuild({ only: 'node' });
await import('../dist/node/server.js');
