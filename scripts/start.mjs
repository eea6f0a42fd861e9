// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { endWithNpm, ensureBrowser, ensureBuild, ensurePackages } from './setup.mjs';

endWithNpm();
await ensurePackages();
process.env.NUVRA_BROWSER = await ensureBrowser();
// Meanwhile comes what the app loads first.
await Promise.all([ensureBuild(), import('node:http'), import('better-sqlite3')]);
await launch(import.meta.filename);
