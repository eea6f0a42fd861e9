import { Readable } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { plainLetters } from '../../common/names';
import type { SwarmExportScope } from '../../common/swarms';
import type { Database } from '../core/database';
import { type ExportFile, exportFiles } from './export-files';
import type { SwarmRow } from './swarm';

/** How much is compressed before other requests get their turn. */
const SLICE_BYTES = 64 * 1024;

async function* zipped(files: Iterable<ExportFile>): AsyncGenerator<Uint8Array> {
  const { Zip, ZipDeflate } = await import('fflate');
  const ready: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    ready.push(chunk);
  });
  let sinceTurn = 0;
  for (const [path, pieces] of files) {
    const entry = new ZipDeflate(path);
    zip.add(entry);
    for (const piece of pieces) {
      const bytes = Buffer.from(piece);
      for (let at = 0; at < bytes.length; at += SLICE_BYTES) {
        const slice = bytes.subarray(at, at + SLICE_BYTES);
        entry.push(slice);
        sinceTurn += slice.length;
        if (sinceTurn < SLICE_BYTES) continue;
        sinceTurn = 0;
        yield* ready.splice(0);
        await nextTurn();
      }
    }
    entry.push(new Uint8Array(), true);
    // Beginning a file takes its time too, however small it is.
    sinceTurn += SLICE_BYTES / 8;
  }
  zip.end();
  yield* ready;
}

/** A zip file, made while it is sent. */
export const exportSwarm = (db: Database, swarm: SwarmRow, scope: SwarmExportScope): Readable =>
  Readable.from(zipped(exportFiles(db, swarm, scope)), { objectMode: false });

/** Plain letters only, since it stands in a header. */
export function exportName(title: string, scope: SwarmExportScope): string {
  const words = plainLetters(title).match(/[a-z0-9]+/g) ?? [];
  return `${['swarm', ...words].join('-').slice(0, 60).replace(/-$/, '')}-${scope === 'full' ? 'export' : 'artifacts'}.zip`;
}
