// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { ensureBrowser, ensureBuild, ensurePackages, stop } from './setup.mjs';

await ensurePackages();
const browser = await ensureBrowser();
await ensureBuild();
try {
  process.exit(
    await launch({ args: process.argv.slice(2), launcher: import.meta.filename, env: { NUVRA_BROWSER: browser } }),
  );
} catch (error) {
  stop(error.message);
}
