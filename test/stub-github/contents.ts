/*
 * Answers from the bare repositories by running git for each request. Access is checked first,
 * through `readable`, whose refusals pass unchanged; a failure of git itself becomes the refusal
 * that the route names.
 */
import { execFileSync } from 'node:child_process';
import type { Repositories } from './repositories';
import { notFound, Reply, type Router } from './router';

/** Commits and trees of the repositories, and the host that serves their files. */
export function serveContents({ route, url }: Router, { git, barePath, readable }: Repositories) {
  function orRefuse<T>(refusal: Reply, read: () => T): T {
    try {
      return read();
    } catch {
      throw refusal;
    }
  }

  route('GET /repos/:owner/:repo/commits/:ref', (request) => {
    const { fullName } = readable(request);
    const { ref } = request.params;
    const unknown = new Reply(422, { message: `No commit found for SHA: ${ref}` });
    // The suffix `^{commit}` follows an annotated tag to its commit and fails for a file or a
    // tree.
    return { sha: orRefuse(unknown, () => git(fullName, 'rev-parse', '--verify', `${ref}^{commit}`).trim()) };
  });

  route('GET /repos/:owner/:repo/git/trees/:tree', (request) => {
    const { fullName } = readable(request);
    // `-t` lists the folders too, which `-r` alone leaves out.
    const depth = request.query.recursive ? ['-r', '-t'] : [];
    const lines = orRefuse(notFound(), () => git(fullName, 'ls-tree', '-z', '-l', ...depth, request.params.tree!));
    // `-z` ends entries with a null byte and leaves paths unquoted. A folder's size is "-", so
    // only blobs get one.
    const tree = [...lines.matchAll(/(\d+) (\w+) (\w+) +(\S+)\t([^\0]+)\0/g)].map(
      ([, mode, type, sha, size, path]) => ({
        path,
        mode,
        type,
        sha,
        ...(type === 'blob' && { size: Number(size) }),
      }),
    );
    return { tree, truncated: false };
  });

  route('GET /raw/:owner/:repo/:commit/*path', (request) => {
    const cwd = barePath(readable(request).fullName);
    const args = ['cat-file', 'blob', `${request.params.commit}:${request.params.path}`];
    // Without an encoding the bytes come back unchanged. Beyond 256 MiB the read fails, and counts
    // as not found.
    return orRefuse(notFound(), () => execFileSync('git', args, { cwd, stdio: 'pipe', maxBuffer: 2 ** 28 }));
  });

  return { rawUrl: `${url}/raw` };
}
