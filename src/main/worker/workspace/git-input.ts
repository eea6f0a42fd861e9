import { isAbsolute, sep } from 'node:path';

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

const SEPARATORS = sep === '/' ? '/' : /[/\\]/;

/** A path as git named it, counted from the agent's folder: blanks, quotes and "\" are part of it. Empty for none. */
export function assertGitChangePath(path: string): string {
  const isOutside = path.startsWith('/') || isAbsolute(path) || path.split(SEPARATORS).includes('..');
  if (path.length > 4096 || path.includes('\0') || isOutside) throw new Error('Invalid path');
  return path;
}

export function assertGitPaths(paths: unknown): string[] {
  if (!Array.isArray(paths)) throw new Error('Pick a file');
  const named = paths.map((path) => assertGitChangePath(String(path ?? ''))).filter(Boolean);
  if (named.length === 0) throw new Error('Pick a file');
  if (named.length > 200) throw new Error('Too many files');
  return named;
}

export function assertGitSha(sha: string): string {
  const id = sha.trim();
  if (!/^[0-9a-f]{4,40}$/i.test(id)) throw new Error('Invalid commit');
  return id;
}
