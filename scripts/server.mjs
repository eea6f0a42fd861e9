// Sets up and runs the workspace server alone, for a computer that needs neither a screen nor a browser.
import { ensureVersion } from './build.mjs';
import { runServer } from './launch.mjs';
import { endWithNpm } from './setup.mjs';

endWithNpm();
await runServer(await ensureVersion({ orFormer: true }));
