import { SKILL_ENTRY_FILE } from '../../../common/skill-files';
import { badInput } from '../../core/failure';
import { repositoryOnGithub } from '../../github/repository';

const notGithub = () =>
  badInput(`Paste the github.com address of a repository, of a folder in it or of a ${SKILL_ENTRY_FILE}.`);

/** The segments of a path in a repository. They go into addresses that a token is sent to, so none may lead upwards. */
export function segmentsOf(path: string): string[] {
  const segments = path.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (segments.includes('..') || /\p{Cs}/u.test(path))
    throw badInput('That isn’t the path of a folder in the repository.');
  return segments;
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path);
  } catch {
    throw notGithub();
  }
}

/** The repository of an address and what follows it: a ref and a folder, which only GitHub can tell apart. */
export function parseGithubAddress(typed: string): { fullName: string; refAndFolder: string[] } {
  const text = typed.trim();
  const path = /^(?:https?:\/\/)?(?:www\.)?github\.com\/([^?#]*)/i.exec(text)?.[1];
  const [owner, name, view, ...rest] = segmentsOf(decoded(path ?? ''));
  const fullName = name && repositoryOnGithub(`https://github.com/${owner}/${name}`);
  if (!fullName) throw notGithub();
  if (view === undefined) return { fullName, refAndFolder: [] };
  if (view === 'tree' && rest.length > 0) return { fullName, refAndFolder: rest };
  if (view === 'blob' && rest.length > 1 && rest.at(-1) === SKILL_ENTRY_FILE) {
    return { fullName, refAndFolder: rest.slice(0, -1) };
  }
  throw notGithub();
}
