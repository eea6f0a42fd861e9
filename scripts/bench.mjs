// Runs the benchmarks of bench/, or those whose names are given, and prints their figures beside what they may be.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser, ensureBuild, ensurePackages, root, run } from './setup.mjs';

await ensurePackages();
const browser = await ensureBrowser();
await ensureBuild();

const asked = process.argv.slice(2);
const names = readdirSync(join(root, 'bench'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => file.slice(0, -3))
  .filter((name) => asked.length === 0 || asked.includes(name));

// One after the other: side by side they would measure each other.
for (const name of names) {
  const code = `const { run } = await import('./bench/${name}.ts');
    for (const { name, value, limit, ok } of await run())
      console.log(\`\${ok === false ? '✗' : ok ? '✓' : ' '} \${name.padEnd(72)} \${value}\${limit ? \`  (at most \${limit})\` : ''}\`);
    process.exit(0);`;
  console.log(`\n${name}`);
  const { code: exit } = await run(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', code], {
    show: true,
    env: { NUVRA_BROWSER: browser },
  });
  if (exit !== 0) process.exitCode = 1;
}
