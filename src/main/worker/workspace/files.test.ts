import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { writeFiles } from '../testing/git-fixture';
import { listWorkspaceDir, readWorkspaceFile } from './files';

const base = realpathSync(mkdtempSync(join(tmpdir(), 'nuvra-files-')));
const repoPath = join(base, 'repo');
const KB = 1024;

beforeAll(() => {
  writeFiles(base, {
    'secret.txt': 'outside',
    'repo/.env': 'A=1',
    'repo/README.md': 'hello',
    'repo/.github/ci.yml': '',
    'repo/docs/記録.md': 'メモ',
    'repo/.git/HEAD': '',
    // The cut at 512 KB goes through a letter of three bytes.
    'repo/long.txt': 'あ'.repeat(200 * KB),
    'repo/late-zero.txt': `${'a'.repeat(9000)}\0`,
    'repo/early-zero.bin': 'a\0b',
    'repo/png': 'no picture',
    'repo/windows.csv': Buffer.from('Größe;5', 'latin1'),
    'repo/excel.txt': Buffer.from('\uFEFFGröße\t5', 'utf16le'),
    'repo/logo.SVG': '<svg/>',
    'repo/huge.png': Buffer.alloc(4 * KB * KB),
  });
  mkdirSync(join(repoPath, 'src'));
  symlinkSync(base, join(repoPath, 'out'));
});
afterAll(() => rmSync(base, { recursive: true, force: true }));

describe('listWorkspaceDir', () => {
  it('shows folders first, without .git and links', async () => {
    const { entries } = await listWorkspaceDir({ repoPath, path: '' });
    expect(entries.filter(({ type }) => type === 'dir').map(({ name }) => name)).toEqual(['.github', 'docs', 'src']);
    expect(entries.slice(3).every(({ type }) => type === 'file')).toBe(true);
    expect(entries).toContainEqual({ name: 'README.md', path: 'README.md', type: 'file', sizeBytes: 5 });
    expect(await listWorkspaceDir({ repoPath, path: 'docs' })).toEqual({
      entries: [{ name: '記録.md', path: 'docs/記録.md', type: 'file', sizeBytes: 6 }],
    });
  });

  it.each([
    ['..', 'Path is outside the repo'],
    ['out', 'Path is outside the repo'],
    ['nowhere', 'Folder not found'],
    ['README.md', 'Folder not found'],
  ])('refuses %s', async (path, sentence) => {
    await expect(listWorkspaceDir({ repoPath, path })).rejects.toThrow(sentence);
  });
});

describe('readWorkspaceFile', () => {
  const readFile = async (path: string) => (await readWorkspaceFile({ repoPath, path })).file;

  it('reads texts up to their limit, never half a letter', async () => {
    expect(await readFile(join(repoPath, 'docs/記録.md'))).toEqual({
      path: 'docs/記録.md',
      sizeBytes: 6,
      content: 'メモ',
      binary: false,
      truncated: false,
    });
    const long = await readFile('long.txt');
    expect(long).toMatchObject({ sizeBytes: 600 * KB, truncated: true });
    expect(long.content).toBe('あ'.repeat(Math.floor((512 * KB) / 3)));
    expect(await readFile('late-zero.txt')).toMatchObject({ binary: false });
    expect(await readFile('png')).toMatchObject({ content: 'no picture' });
    expect(await readFile('windows.csv')).toMatchObject({ content: 'Größe;5' });
    expect(await readFile('excel.txt')).toMatchObject({ content: 'Größe\t5', binary: false });
  });

  it('gives images as a whole and no other binary', async () => {
    const svg = `data:image/svg+xml;base64,${Buffer.from('<svg/>').toString('base64')}`;
    expect(await readFile('logo.SVG')).toMatchObject({ content: null, binary: true, imageDataUrl: svg });
    const huge = await readFile('huge.png');
    expect(huge).toMatchObject({ binary: true, truncated: true });
    expect(huge.imageDataUrl).toBeUndefined();
    expect(await readFile('early-zero.bin')).toMatchObject({ content: null, binary: true });
  });

  it.each([
    ['', 'Invalid path'],
    ['docs', 'Not a file'],
    ['nothing.txt', 'File not found'],
    ['../secret.txt', 'Path is outside the repo'],
    ['out/secret.txt', 'Path is outside the repo'],
    [join(base, 'secret.txt'), 'Path is outside the repo'],
  ])('refuses "%s"', async (path, sentence) => {
    await expect(readFile(path)).rejects.toThrow(sentence);
  });
});
