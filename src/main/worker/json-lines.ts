import { StringDecoder } from 'node:string_decoder';

/** Splits a tool's output into lines and hands over those that are JSON; banners and other talk are passed over. */
export function createJsonLines(onValue: (value: unknown) => void) {
  const decoder = new StringDecoder('utf8');
  let pieces: string[] = [];

  function endLine(): void {
    const line = pieces.join('').trim();
    pieces = [];
    if (!line) return;
    try {
      onValue(JSON.parse(line));
    } catch (error) {
      // One line that nobody can read must not end the program that runs the tool.
      if (!(error instanceof SyntaxError)) console.error('[worker] an output line was passed over:', error);
    }
  }

  return {
    push(chunk: Buffer): void {
      const [first = '', ...rest] = decoder.write(chunk).split('\n');
      pieces.push(first);
      for (const piece of rest) {
        endLine();
        pieces.push(piece);
      }
    },
    end(): void {
      pieces.push(decoder.end());
      endLine();
    },
  };
}
