const BROKEN = '\uFFFD';

/** A file's text. Without a mark it is UTF-8, or what Windows writes in the West when it can't be that. */
export function decodeText(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes, 0, Math.min(2, bytes.byteLength));
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  const text = new TextDecoder().decode(bytes);
  if (!text.includes(BROKEN)) return text;
  // A letter cut in half, as some exports do to long cells, leaves all the others whole.
  const whole = text.replace(/[\0-\x7f\uFFFD]+/g, '').length;
  return text.split(BROKEN).length - 1 > whole ? new TextDecoder('windows-1252').decode(bytes) : text;
}
