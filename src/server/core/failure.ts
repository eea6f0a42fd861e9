/** A refusal that people read: the sentence goes out as it is, with the status and, where the app knows one, a code. */
export class Failure extends Error {
  constructor(
    readonly status: number,
    sentence: string,
    readonly code?: string,
  ) {
    super(sentence);
  }
}

/** What people are told: a refusal's own sentence, and of the server's troubles only what they can do about them. */
export function sentenceFor(error: unknown): string {
  if (error instanceof Failure) return error.message;
  const { code } = (error ?? {}) as { code?: unknown };
  if (code === 'ENOSPC' || code === 'SQLITE_FULL') return 'The server’s disk is full. Tell whoever runs it.';
  return 'Something went wrong on the server. Try again.';
}

export const badInput = (sentence: string) => new Failure(400, sentence);
export const forbidden = (sentence = "You don't have the right to do that.") => new Failure(403, sentence);
export const notFound = (sentence = "That doesn't exist, or you can't see it.") => new Failure(404, sentence);
export const conflict = (sentence: string) => new Failure(409, sentence);
