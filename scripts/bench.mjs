// Runs the benchmarks of bench/, or those whose names are given, and prints their figures beside what they may be.
// A figure over its limit makes it end with 1.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensurePackages, ensureVersion } from './build.mjs';
import { ensureBrowser, root, run } from './setup.mjs';

await ensurePackages();
const browser = await ensureBrowser();
await ensureVersion();

const asked = process.argv.slice(2);
const names = readdirSync(join(root, 'bench'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => file.slice(0, -3))
  .filter((name) => asked.length === 0 || asked.includes(name));

// One after the other: side by side they would measure each other.
for (const name of names) {
  const code = `const { run } = await import('./bench/${name}.ts');
    const figures = await run();
    for (const { name, value, limit, ok } of figures)
      console.log(\`\${ok === false ? '✗' : ok ? '✓' : ' '} \${name.padEnd(72)} \${value}\${limit ? \`  (at most \${limit})\` : ''}\`);
    process.exit(figures.some(({ ok }) => ok === false) ? 1 : 0);`;
  console.log(`\n${name}`);
  const { code: exit } = await run(
    process.execPath,
    ['--import', './scripts/sources.mjs', '--input-type=module', '-e', code],
    {
      show: true,
      env: { NUVRA_BROWSER: browser },
    },
  );
  if (exit !== 0) process.exitCode = 1;
}
