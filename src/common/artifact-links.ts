const COPY =
  /\/api\/rooms\/[^/\s]+\/agents\/[^/\s]+\/artifacts\/download\?path=((?:[^&\s()<>"]|\([^&\s()<>"]*\))+)(?:&v=\w+)?/g;

/**
 * A reply as its agent wrote it: when a run ends, the links to the agent's own files are pointed to the copies of them
 * that people can open.
 */
export const withOwnPaths = (reply: string): string =>
  reply.replace(COPY, (copy, path: string, at: number) => {
    const isDelimited = /[<"']/.test(reply[at - 1] ?? '');
    try {
      return `artifacts/${decodeURIComponent(path).replace(isDelimited ? /[%#?]/g : /[%#?\s]/g, encodeURIComponent)}`;
    } catch {
      // Somebody has written such an address themselves.
      return copy;
    }
  });
