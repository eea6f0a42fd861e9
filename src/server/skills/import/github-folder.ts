import { TOO_MANY_FILES } from '../../../common/api/skills';
import { SKILL_ENTRY_FILE } from '../../../common/skill-files';
import type { ServerContext } from '../../core/app';
import { badInput, notFound } from '../../core/failure';
import { parseGithubAddress, segmentsOf } from './github-address';
import { encodePath, type GithubReader, githubReader } from './github-reader';
import { nameFolders, type SourceFolder, shownPath, skillFolders } from './read-folder';

/** Each try at a ref costs one of the 60 calls that a stranger has in an hour. */
const MAX_REF_SEGMENTS = 6;
const LINK_MODE = '120000';

/** Git lets no branch be named like the beginning of another, so the shortest beginning that is a ref is the one. */
async function resolveRef(github: GithubReader, refAndFolder: string[]) {
  const { full_name, default_branch } = github.repository;
  const segments = refAndFolder.length > 0 ? refAndFolder : [default_branch];
  for (let length = 1; length <= Math.min(segments.length, MAX_REF_SEGMENTS); length++) {
    const ref = segments.slice(0, length).join('/');
    const commit = await github.commitOf(ref);
    if (commit) return { ref, commit, folder: segments.slice(length) };
  }
  if (refAndFolder.length === 0) throw notFound(`${full_name} is empty.`);
  throw notFound(`${full_name} has no branch, tag or commit that “${shownPath(segments.join('/'))}” begins with.`);
}

/** A typed folder counts from the address's own, unless it repeats that. */
const narrowed = (folder: string[], typed: string[]) =>
  folder.every((segment, index) => typed[index] === segment) ? typed : [...folder, ...typed];

/** The refusal of a folder without an entry file, with the folders below it, or else anywhere, that have one. */
async function noSkillIn(github: GithubReader, commit: string, folder: string, paths: string[]) {
  let found = skillFolders(paths.map((path) => (folder ? `${folder}/${path}` : path)));
  if (found.length === 0 && folder) {
    found = skillFolders((await github.treeOf(commit, ''))?.tree.map(({ path }) => path) ?? []);
  }
  const missing = `There is no ${SKILL_ENTRY_FILE} ${folder ? `in ${shownPath(folder)}` : 'at the top of that repository'}`;
  return badInput(found.length > 0 ? `${missing}, but there is one in ${nameFolders(found)}.` : `${missing}.`);
}

/** The folder that an address on GitHub names, at the one commit that its ref stands for now. */
export async function githubFolder(ctx: ServerContext, orgId: string, url: string, path = ''): Promise<SourceFolder> {
  const { fullName, refAndFolder } = parseGithubAddress(url);
  const typed = segmentsOf(path.trim().replaceAll('\\', '/'));
  const github = await githubReader(ctx, orgId, fullName);
  const { ref, commit, folder: named } = await resolveRef(github, refAndFolder);
  const segments = narrowed(named, typed);
  const folder = segments.join('/');

  const listing = await github.treeOf(commit, folder);
  const entries = listing?.tree.filter(({ type }) => type !== 'tree') ?? [];
  const paths = entries.map((entry) => entry.path);
  if (!paths.includes(SKILL_ENTRY_FILE)) throw await noSkillIn(github, commit, folder, paths);
  if (listing?.truncated) throw badInput(TOO_MANY_FILES);

  const { full_name, owner, license } = github.repository;
  const [login, repositoryName] = full_name.split('/') as [string, string];
  return {
    name: segments.at(-1) ?? repositoryName,
    files: entries.map(({ path, size, type, mode }) => ({
      path,
      size,
      isLink: type !== 'blob' || mode === LINK_MODE,
      read: () => github.readFile(commit, [...segments, path].join('/'), size),
    })),
    source: {
      sourceProvider: 'github',
      sourceName: full_name,
      sourceRef: ref,
      sourceCommit: commit,
      sourceUrl: `https://github.com/${full_name}/tree/${encodePath([commit, ...segments].join('/'))}`,
      license: license?.spdx_id,
      publisher: { id: `github:${login}`, name: login, avatarUrl: owner?.avatar_url },
    },
    warnings: [],
  };
}
