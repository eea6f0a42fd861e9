import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

const PAGES = 'dist/newest/pages';
const MAX_BYTES = 650_000;

/** What a window reads before it can draw anything: the scripts and styles that its document names. */
export async function run() {
  const files = readFileSync(join(PAGES, 'index.html'), 'utf8').match(/(?<=(?:src|href)=")[^"]+\.(?:js|css)(?=")/g);
  if (!files) throw new Error('The document names no script.');
  const bytes = files.reduce((sum, file) => sum + statSync(join(PAGES, file)).size, 0);
  return [
    {
      name: 'the window’s first load of script and styles, unzipped',
      value: `${bytes} bytes`,
      limit: `${MAX_BYTES} bytes`,
      ok: bytes <= MAX_BYTES,
    },
  ];
}
