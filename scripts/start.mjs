// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { endWithNpm, ensureBrowser, ensureBuild, ensurePackages } from './setup.mjs';

endWithNpm();
await ensurePackages();
process.env.NUVRA_BROWSER = await ensureBrowser();
await ensureBuild();
await launch(import.meta.filename);
