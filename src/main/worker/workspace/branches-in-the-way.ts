import { gitChecked, gitSoFar, queryGit } from './git';

// git keeps each branch as a file, so "work" and "work/part" can't both be there.

export const isInTheWay = (other: string, branch: string): boolean =>
  branch.startsWith(`${other}/`) || other.startsWith(`${branch}/`);

async function namesBelow(folder: string, place: string): Promise<string[]> {
  const names = await queryGit(folder, ['for-each-ref', '--format=%(refname)', place]);
  return names.split('\n').flatMap((name) => (name ? [name.slice(place.length)] : []));
}

/** Lets the folder have the branch: gives what an agent has left in its way another name. */
export async function makeRoomFor(folder: string, branch: string): Promise<void> {
  const names = await namesBelow(folder, 'refs/heads/');
  for (const other of names.filter((name) => isInTheWay(name, branch))) {
    const plain = other.replaceAll('/', '-');
    const isTaken = (name: string) => names.some((known) => known === name || isInTheWay(known, name));
    let name = plain;
    for (let count = 2; isTaken(name); count++) name = `${plain}-${count}`;
    await gitChecked(folder, ['branch', '-m', other, name]);
    names.push(name);
  }
  // What GitHub had there. If it still has, it refuses the push.
  const origin = 'refs/remotes/origin/';
  for (const other of await namesBelow(folder, origin)) {
    if (isInTheWay(other, branch)) await gitChecked(folder, ['update-ref', '-d', origin + other]);
  }
}

/** A branch on GitHub beside which that can't have this one. */
export async function findInTheWayOnGithub(folder: string, branch: string): Promise<string | null> {
  const heads = (await gitSoFar(folder, ['ls-remote', '--heads', 'origin'])).split('\n');
  const names = heads.map((line) => line.replace(/^\w+\trefs\/heads\//, ''));
  return names.find((name) => name && isInTheWay(name, branch)) ?? null;
}
