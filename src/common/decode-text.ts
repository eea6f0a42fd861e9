const BROKEN = '\uFFFD';

/** A file's text. Without a mark it is UTF-8, or what Windows writes in the West when it can't be that. */
export function decodeText(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  const text = new TextDecoder().decode(bytes);
  // A letter cut in half, as some exports do to long cells, leaves all the others whole.
  const whole = text.replace(/[\0-\x7f\uFFFD]+/g, '').length;
  if (text.split(BROKEN).length - 1 <= whole || isUtf8(bytes)) return text;
  // Otherwise Node takes a shorter way for Windows-1252, on which “€”, quotes and dashes are lost.
  return decoderNamedIn(text).decode(bytes, { stream: true });
}

/** What stands for broken letters may also have been written so. */
function isUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}

/** Reports and XML files may say in their first lines how they are written. */
function decoderNamedIn(text: string): TextDecoder {
  const name = /<(?:meta\b[^>]*?charset|\?xml\b[^>]*?encoding)\s*=\s*["']?([\w-]+)/i.exec(text.slice(0, 2000))?.[1];
  try {
    return new TextDecoder(name && !/^utf/i.test(name) ? name : 'windows-1252');
  } catch {
    return new TextDecoder('windows-1252');
  }
}
