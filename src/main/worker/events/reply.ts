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
