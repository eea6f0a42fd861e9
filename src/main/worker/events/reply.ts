/** The reply so far with a message taken in that may repeat it, begin it or go on from it. */
export function mergeAssistantText(reply: string, incoming: string): string {
  if (incoming.startsWith(reply)) return incoming;
  return reply.startsWith(incoming) ? reply : reply + incoming;
}

/**
 * The reply so far with a streamed piece at its end. Unlike a message, a piece that also stands at the beginning is no
 * repetition: in a list every line starts with the same dash.
 */
export function appendAssistantText(reply: string, piece: string): string {
  return piece.startsWith(reply) ? piece : reply + piece;
}

/**
 * All that a run has said. Reading any place of a text that still grows copies the whole of it, so the newest part is also
 * kept by itself.
 */
export class Reply {
  private whole = '';
  private newest = '';
  /** Where the newest part begins. */
  private start = 0;
  /** The last two characters. */
  ending = '';

  get value(): string {
    return this.whole;
  }

  set value(text: string) {
    if (text.length < this.start) this.start = 0;
    this.whole = text;
    this.newest = text.slice(this.start);
    this.ending = text.slice(-2);
  }

  append(text: string): void {
    this.whole += text;
    this.newest += text;
    this.ending = (this.ending + text).slice(-2);
  }

  /** What stands between two places, the first of which only moves on. */
  between(from: number, to: number): string {
    this.newest = this.newest.slice(from - this.start);
    this.start = from;
    return this.newest.slice(0, to - from);
  }
}
