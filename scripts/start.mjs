// Makes everything ready that Nuvra needs, then starts it.
import { ensureVersion } from './build.mjs';
import { clearAway } from './earlier-version.mjs';
import { launch, preload } from './launch.mjs';
import { endWithNpm, ensureBrowser, outliveNpm, readNamedServer, say } from './setup.mjs';

// npm keeps it among its variables.
readNamedServer();
endWithNpm();
// Named before the minutes that the packages take.
await ensureBrowser();
// Somebody waits for what a link leads to.
const isUrgent = process.argv.some((argument) => argument.startsWith('nuvra:'));
const [version] = await Promise.all([ensureVersion({ orFormer: true, isUrgent }), preload()]);
await clearAway();
const outlivesTerminal = await launch(import.meta.filename, version);
if (outlivesTerminal) process.on('SIGHUP', outliveNpm);
if (!process.exitCode) say(`Nuvra is running.${outlivesTerminal ? ' You can close this terminal.' : ''}`);
