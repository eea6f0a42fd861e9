/**
 * A file's bytes as text whose every character stands for the same bytes again, whatever the encoding: so nothing but
 * the lines concerned changes when it is written back.
 */
export interface FileText {
  text: string;
  encoding: 'latin1' | 'utf16le';
}

const isUtf16 = (bytes: Buffer) => bytes[0] === 0xff && bytes[1] === 0xfe && bytes.length % 2 === 0;

export function textOf(bytes: Buffer): FileText {
  const encoding = isUtf16(bytes) ? 'utf16le' : 'latin1';
  return { text: bytes.toString(encoding), encoding };
}

/** The same for people to read. */
export const readableText = (bytes: Buffer): string => bytes.toString(isUtf16(bytes) ? 'utf16le' : 'utf8');

export const isBinary = (text: string): boolean => text.includes('\0');

/** Each line with its end; only the last may lack one. */
export function linesOf(text: string): string[] {
  const lines: string[] = [];
  let start = 0;
  for (let end = text.indexOf('\n') + 1; end > 0; end = text.indexOf('\n', start) + 1) {
    lines.push(text.slice(start, end));
    start = end;
  }
  if (start < text.length) lines.push(text.slice(start));
  return lines;
}

export type LineEnd = '\n' | '\r\n';

/** How most lines of a text end; undefined when it has no line end at all. */
export function usualEnd(text: string): LineEnd | undefined {
  let ends = 0;
  let withReturn = 0;
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) {
    ends++;
    if (text.charCodeAt(at - 1) === 13) withReturn++;
  }
  return ends === 0 ? undefined : withReturn * 2 > ends ? '\r\n' : '\n';
}

/** A line without its end. */
export function bareLine(line: string): string {
  if (!line.endsWith('\n')) return line;
  return line.slice(0, line.endsWith('\r\n') ? -2 : -1);
}
