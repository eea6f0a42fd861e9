// Writes a package of Nuvra for this system with the feed that running copies look at for updates.
// NUVRA_UPDATE_URL names the folder where both will lie; without it the package never looks for updates.
import { createHash } from 'node:crypto';
import { chmodSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ensurePackages, ensureVersion, PARTS } from './build.mjs';
import { licenceOfNode, licencesIn } from './licences.mjs';
import { root, run, say, stop } from './setup.mjs';

if (process.platform !== 'linux') stop('Packages are made on Linux, for Linux.');
await ensurePackages();
const built = await ensureVersion();

const release = join(root, 'release');
const app = join(release, 'Nuvra');
// Starts from an empty folder, so nothing from an earlier package gets into the archive.
rmSync(release, { recursive: true, force: true });
for (const folder of ['bin', 'licenses']) mkdirSync(join(app, folder), { recursive: true });

const { name, version, type, description } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const updateUrl = process.env.NUVRA_UPDATE_URL?.trim();
// When the variable isn't set, `updateUrl` is undefined and JSON leaves the key out.
writeFileSync(join(app, 'package.json'), JSON.stringify({ name, version, type, description, updateUrl }, null, 2));
const filter = (file) => !file.endsWith('.map');
for (const part of Object.keys(PARTS)) cpSync(join(built, part), join(app, 'dist', part), { recursive: true, filter });
for (const part of ['resources', 'scripts/launch.mjs']) cpSync(join(root, part), join(app, part), { recursive: true });
writeFileSync(join(app, 'licenses/packages.txt'), licencesIn(root));

// Where `node` is only a link, its target is copied, since the link would lead nowhere on another
// computer.
cpSync(process.execPath, join(app, 'bin', 'node'), { dereference: true });
const nodeText = licenceOfNode(process.execPath);
if (nodeText) cpSync(nodeText, join(app, 'licenses/node.txt'), { dereference: true });
else say('This Node came without its licence. Make the package with one from nodejs.org before you pass it on.');
// `readlink -f` finds the real folder even when the program is started through a link. `exec` puts
// Node in the shell's place, so signals reach the launcher directly.
writeFileSync(
  join(app, 'nuvra'),
  `#!/bin/sh
# Starts Nuvra from wherever its folder lies.
folder=$(dirname "$(readlink -f "$0")")
exec "$folder/bin/node" "$folder/scripts/launch.mjs" "$@"
`,
);
// A newly written file isn't executable, and tar keeps the mode it finds.
chmodSync(join(app, 'nuvra'), 0o755);

const arch = process.arch === 'arm64' ? 'arm64' : 'x64';
const path = `Nuvra-linux-${arch}.tar.gz`;
say(`Packing ${path}…`);
/**
 * `-C` makes the paths in the archive begin with `Nuvra/` instead of this computer's folders.
 */
const { code, output } = await run('tar', ['-czf', join(release, path), '-C', release, 'Nuvra']);
if (code !== 0) stop(output);
/**
 * Taken from the finished archive, so it must come after tar. Any later change to the archive
 * would make the feed's checksum wrong.
 */
const sha512 = createHash('sha512')
  .update(readFileSync(join(release, path)))
  .digest('base64');
const feed = arch === 'arm64' ? 'latest-linux-arm64.yml' : 'latest-linux.yml';
writeFileSync(join(release, feed), `version: ${version}\npath: ${path}\nsha512: ${sha512}\n`);
say(`release/${path} and release/${feed} are ready to be served together.`);
