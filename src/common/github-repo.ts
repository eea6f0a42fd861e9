/** Addresses of repositories on GitHub. */

/** The one way in which we write a repository's address, or null for anything else, other hosts and SSH included. */
export function parseGithubHttpsRepo(raw: string): string | null {
  const [, owner, name] =
    /^https:\/\/github\.com\/([^/]+)\/([^/]+?)\/?$/i.exec(raw.trim().replace(/\.git\/?$/i, '')) ?? [];
  return owner && name ? `https://github.com/${owner}/${name}` : null;
}

/** "owner/name", or null when the address isn't a repository's. */
export function githubRepoFullName(url: string): string | null {
  return parseGithubHttpsRepo(url)?.slice('https://github.com/'.length) ?? null;
}

/** The same for every way of writing one repository's address. */
export const repoKey = (url: string): string => (parseGithubHttpsRepo(url) ?? url.trim()).toLowerCase();

/** "owner/name" of an address on GitHub; any other text stays as it is. */
export const repoLabel = (url: string): string => url.replace(/^https:\/\/github\.com\//i, '');
