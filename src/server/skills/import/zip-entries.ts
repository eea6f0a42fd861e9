/**
 * Reads a ZIP from its central directory. Unzip libraries trust the sizes that an archive declares and cut a longer file
 * without a word; here each entry is held to its size and checksum, and inflated off the event loop.
 */
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { badInput, Failure } from '../../core/failure';
import { type SourceFile, shownPath } from './read-folder';

const MAX_ENTRIES = 5000;

const END_RECORD = Buffer.from('PK\x05\x06', 'latin1');
const ZIP64_LOCATOR = 0x07064b50;
const DIRECTORY_RECORD = 0x02014b50;
/** Stands in a field of 32 bits whose value is in the ZIP64 extra field. */
const IN_ZIP64 = 0xffffffff;
const STORED = 0;
const DEFLATED = 8;
const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

const inflate = promisify(inflateRaw);
const notZip = () => badInput('That file isn’t a ZIP archive, or it is damaged.');

function findDirectory(zip: Buffer): { count: number; start: number } {
  const end = zip.lastIndexOf(END_RECORD);
  if (end < 0) throw notZip();
  if (end < 20 || zip.readUInt32LE(end - 20) !== ZIP64_LOCATOR) {
    return { count: zip.readUInt16LE(end + 10), start: zip.readUInt32LE(end + 16) };
  }
  const end64 = Number(zip.readBigUInt64LE(end - 12));
  return { count: Number(zip.readBigUInt64LE(end64 + 32)), start: Number(zip.readBigUInt64LE(end64 + 48)) };
}

/** Size, packed size and offset of a directory record, in the order in which ZIP64 lists those that it holds. */
function placeOf(record: Buffer, extra: Buffer): number[] {
  const values = [24, 20, 42].map((at) => record.readUInt32LE(at));
  if (!values.includes(IN_ZIP64)) return values;
  let at = 0;
  while (extra.readUInt16LE(at) !== 1) at += 4 + extra.readUInt16LE(at + 2);
  let taken = 0;
  return values.map((value) => (value === IN_ZIP64 ? Number(extra.readBigUInt64LE(at + 4 + 8 * taken++)) : value));
}

function entryOf(zip: Buffer, record: Buffer, path: string, extra: Buffer): SourceFile {
  if (record.readUInt16LE(8) & 1) throw badInput('That archive is encrypted. Choose one without a password.');
  const method = record.readUInt16LE(10);
  const [size, packedSize, offset] = placeOf(record, extra) as [number, number, number];

  async function unpack(): Promise<Buffer> {
    const start = offset + 30 + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28);
    const packed = zip.subarray(start, start + packedSize);
    return method === STORED ? packed : inflate(packed, { maxOutputLength: size + 1 });
  }

  return {
    path,
    size,
    isLink: (record.readUInt16LE(40) & FILE_TYPE) === SYMBOLIC_LINK,
    async read() {
      if (method !== STORED && method !== DEFLATED) {
        throw badInput(`${shownPath(path)} is packed in a way that can’t be read here. Make an ordinary ZIP.`);
      }
      const bytes = await unpack().catch(() => null);
      if (bytes?.length === size && crc32(bytes) === record.readUInt32LE(16)) return bytes;
      throw badInput(`That archive is damaged: ${shownPath(path)} doesn’t have the size or content that it declares.`);
    },
  };
}

/** The files of an archive under the names that it gives them, with "/" between folders. None is unpacked yet. */
export function zipEntries(zip: Buffer): SourceFile[] {
  try {
    const { count, start } = findDirectory(zip);
    if (count > MAX_ENTRIES)
      throw badInput(`That archive has more than ${MAX_ENTRIES} entries. Zip the skill’s folder alone.`);
    const entries: SourceFile[] = [];
    for (let index = 0, at = start; index < count; index++) {
      const record = zip.subarray(at);
      if (record.readUInt32LE(0) !== DIRECTORY_RECORD) throw notZip();
      const nameEnd = 46 + record.readUInt16LE(28);
      const extraEnd = nameEnd + record.readUInt16LE(30);
      const path = record.toString('utf8', 46, nameEnd).replaceAll('\\', '/');
      if (!path.endsWith('/')) entries.push(entryOf(zip, record, path, record.subarray(nameEnd, extraEnd)));
      at += extraEnd + record.readUInt16LE(32);
    }
    return entries;
  } catch (error) {
    // A place that the archive names lies outside it.
    throw error instanceof Failure ? error : notZip();
  }
}
