import { isAbsolute } from 'node:path';

// What people and the server hand to git is cleaned and judged here, before it stands on a command line.

export function assertCommitMessage(message: string): string {
  const text = message.replaceAll('\r\n', '\n').trim();
  if (!text) throw new Error('Write a commit message');
  if (text.length > 5000) throw new Error('Commit message is too long');
  return text;
}

export function assertGitBranchName(branch: string): string {
  const name = branch.trim();
  const plain = /^[\p{L}\p{N}][\p{L}\p{M}\p{N}._/-]*$/u.test(name);
  if (!plain || name.length > 200 || !isRefName(name)) throw new Error('Invalid branch name');
  return name;
}

/** A branch, tag or commit to start from. */
export function assertGitRef(ref: string): string {
  const name = ref.trim();
  if (!isRefName(name)) throw new Error('Invalid branch or tag name');
  return name;
}

/** git's own rules for names, and no leading "-", which would make the name an option. */
export function isRefName(name: string): boolean {
  if (!name || name === '@' || name.startsWith('-') || name.endsWith('.')) return false;
  if (/[\0-\x20\x7f~^:?*[\\\p{Cs}]|\.\.|@\{/u.test(name)) return false;
  return name.split('/').every((part) => part && !part.startsWith('.') && !part.endsWith('.lock'));
}

/** The address of a repository, ending in ".git". Other kinds of address can make git run a command. */
export function assertRepoUrl(url: string): string {
  const address = url
    .trim()
    .replace(/\/+$/, '')
    .replace(/\.git$/, '');
  const host = '[^\\s/@:-][^\\s/@:]*';
  const known = new RegExp(
    `^(https://([^\\s/@]+@)?${host}(:\\d+)?/\\S+|ssh://([^\\s/@-][^\\s/@]*@)?${host}(:\\d+)?/\\S+|git@${host}:\\S+)$`,
  );
  if (!known.test(address) || /[\0-\x1f\x7f]/.test(address)) throw new Error('Invalid repository address');
  return `${address}.git`;
}

/** A path counted from the agent's folder; empty for none. */
export function assertGitChangePath(path: string): string {
  const cleaned = path
    .trim()
    .replaceAll('\\', '/')
    .replace(/^"+|"+$/g, '');
  const outside = cleaned.startsWith('/') || isAbsolute(cleaned) || cleaned.split('/').includes('..');
  if (cleaned.length > 1000 || cleaned.includes('\0') || outside) throw new Error('Invalid path');
  return cleaned;
}

export function assertGitPaths(paths: unknown): string[] {
  if (!Array.isArray(paths)) throw new Error('Pick a file');
  const cleaned = paths.map((path) => assertGitChangePath(String(path ?? ''))).filter(Boolean);
  if (cleaned.length === 0) throw new Error('Pick a file');
  if (cleaned.length > 200) throw new Error('Too many files');
  return cleaned;
}

export function assertGitSha(sha: string): string {
  const id = sha.trim();
  if (!/^[0-9a-f]{4,40}$/i.test(id)) throw new Error('Invalid commit');
  return id;
}
