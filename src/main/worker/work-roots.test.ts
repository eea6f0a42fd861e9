import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { resolveInside, WorkRoots } from './work-roots';

let base: string;
let work: string;

beforeAll(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), 'roots-')));
  work = join(base, 'work');
  for (const folder of ['work/app/src', 'work/app/.git', 'work/tree', 'work/.hidden', 'work-old', 'outside']) {
    mkdirSync(join(base, folder), { recursive: true });
  }
  writeFileSync(join(work, 'tree/.git'), 'gitdir: elsewhere\n');
  writeFileSync(join(work, 'file'), '');
  writeFileSync(join(base, 'outside/secret'), 'secret');
  symlinkSync(join(base, 'outside'), join(work, 'out'));
  symlinkSync(join(base, 'outside/new'), join(work, 'dangling'));
  symlinkSync('app', join(work, 'in'));
  symlinkSync('loop', join(work, 'loop'));
  symlinkSync(work, join(base, 'alias'));
});

afterAll(() => rmSync(base, { recursive: true, force: true }));

describe('resolveInside', () => {
  // [path, where it leads, what deleting it would remove], relative to the folder; null is outside
  it.each([
    ['app/src', 'app/src', 'app/src'],
    ['in/new/file', 'app/new/file', 'app/new/file'],
    ['in', 'app', 'in'],
    ['out', null, 'out'],
    ['out/secret', null, null],
    ['out/not/there/yet', null, null],
    ['dangling', null, 'dangling'],
    ['..', null, null],
    ['../work-old/x', null, null],
    ['', '', null],
    ['app/..', '', null],
    ['/etc/passwd', null, null],
    ['app\0/../../x', null, null],
  ])('%j', (path, reached, deleted) => {
    const absolute = (inside: string | null) => (inside === null ? null : join(work, inside));
    expect(resolveInside(work, path)).toBe(absolute(reached));
    expect(resolveInside(work, path, { forDelete: true })).toBe(absolute(deleted));
  });

  it('takes an absolute path below another name of the folder', () => {
    expect(resolveInside(join(base, 'alias'), join(base, 'alias/app/src'))).toBe(join(work, 'app/src'));
  });
});

describe('WorkRoots', () => {
  it('limits the worker to its folders, links resolved', () => {
    const roots = new WorkRoots();
    expect(roots.allowed('/anywhere')).toBe('/anywhere');
    roots.setServerRoots([work, `${work}/`, join(base, 'alias'), ' ']);
    expect(roots.effective).toEqual([work]);
    expect(roots.workRoot).toBe(work);
    const allowed = ['app', 'app/not-yet', '../alias/app', 'loop', 'out', 'dangling', '../work-old', '..'].filter(
      (path) => roots.allowed(join(work, path)) !== null,
    );
    expect(allowed).toEqual(['app', 'app/not-yet', '../alias/app', 'loop']);
    roots.setServerRoots();
    expect(roots.allowed('/anywhere')).toBe('/anywhere');
  });

  it('lists folders up to the allowed ones', async () => {
    const roots = new WorkRoots([work, join(base, 'missing')]);
    const top = await roots.listDirs();
    expect(top).toMatchObject({ path: '', parent: null, entries: [{ name: 'work', path: work, isGitRepo: false }] });
    const listing = await roots.listDirs(join(base, 'alias'));
    expect(listing).toMatchObject({ path: work, parent: null });
    expect(listing.entries.map((entry) => [entry.name, entry.isGitRepo])).toEqual([
      ['app', true],
      ['tree', true],
    ]);
    expect((await roots.listDirs(join(work, 'app'))).parent).toBe(work);
    await expect(roots.listDirs(join(work, 'out'))).rejects.toThrow("outside this machine's allowed folders");
    await expect(roots.listDirs(join(work, 'file'))).rejects.toThrow('Not a folder');
    await expect(roots.listDirs(join(work, 'gone'))).rejects.toThrow('gone is no longer there');
  });

  it('opens at the home folder when there is no limit', async () => {
    const home = realpathSync(homedir());
    expect((await new WorkRoots().listDirs()).entries.map((entry) => entry.path)).toEqual([home]);
    expect((await new WorkRoots().listDirs('~')).parent).toBeNull();
  });
});
