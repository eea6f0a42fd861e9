const SLICE_CHARS = 1024;

/** A terminal emulator yields to the event loop only between two writes, so one long write would hold it up. */
export function writeInSlices(
  terminal: { write(data: string, done?: () => void): void },
  data: string,
  done: () => void,
): void {
  let at = 0;
  for (; at + SLICE_CHARS < data.length; at += SLICE_CHARS) terminal.write(data.slice(at, at + SLICE_CHARS));
  terminal.write(data.slice(at), done);
}
