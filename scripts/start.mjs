// Makes everything ready that Nuvra needs, then starts it.
import { launch } from './launch.mjs';
import { ensureBrowser, ensureBuild, ensurePackages, stop } from './setup.mjs';

// A signal to npm ends the shell between npm and this process, which then never hears of it.
if (process.env.npm_lifecycle_event) {
  const shell = process.ppid;
  setInterval(() => process.ppid !== shell && process.kill(process.pid, 'SIGTERM'), 500).unref();
  // What the app opens outside may start this file again, without npm.
  delete process.env.npm_lifecycle_event;
}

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
