/** What is left in a field once `sent`, an earlier text of it, has gone out. A text that was rewritten stays whole. */
export const typedSince = (now: string, sent: string): string =>
  now.startsWith(sent) ? now.slice(sent.length).trimStart() : now;
