// Sets up and runs the workspace server alone, for a computer that needs neither a screen nor a browser.
import { ensureVersion } from './build.mjs';
import { clearAway } from './earlier-version.mjs';
import { runServer } from './launch.mjs';
import { endWithNpm } from './setup.mjs';

endWithNpm();
const version = await ensureVersion({ orFormer: true });
await clearAway();
await runServer(version);
