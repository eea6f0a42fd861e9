/*
 * Tests the import of skills through the server's API, with GitHub replaced by a local stub. Most
 * tests take two steps: an upload or a GitHub address yields a preview, and a commit of that
 * preview yields the skill. The server, the stub's repositories and the team are made once and
 * shared, so a test that revokes a token or replaces a route has to undo that when it finishes.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { type Zippable, zipSync } from 'fflate';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { sampleSkill } from '../../../../test/sample-skill';
import { Reply, type StubGithub, startStubGithub } from '../../../../test/stub-github';
import type { Skill, SkillImportPreview } from '../../../common/skills';
import { startTestServer, type TestPerson, type TestServer } from '../../testing/server';

let github: StubGithub;
let server: TestServer;
let owner: TestPerson;
let member: TestPerson;
/** A team that is connected to GitHub; the personal workspaces aren't. */
let org: string;
/**
 * Kept so that one test can revoke the token and later issue the same one again.
 */
let token: string;

const REPOSITORY = 'https://github.com/acme/tools';

beforeAll(async () => {
  github = await startStubGithub();
  // The stub has to run first, because its two addresses go into the server's config.
  server = await startTestServer({ config: { githubApi: github.url, githubRaw: github.rawUrl } });
  [owner, member] = [await server.person('Owner'), await server.person('Member')];
  org = (await owner.call('POST', '/orgs', { name: 'Team' })).body.org.id;
  // The member joins the same team, so what is hidden from them later is hidden by ownership and
  // not for want of membership.
  await member.call(
    'POST',
    `/orgs/invites/${(await owner.call('POST', `/orgs/${org}/invites`, {})).body.invite.code}/join`,
  );
  token = github.issueToken('team');
  await owner.call('POST', '/workspace/github', { orgId: org, token });

  // Seven folders, skills/a to skills/g, each with its letter as the whole entry file. A refusal
  // names five of them and counts the other two.
  const many = Object.fromEntries([...'abcdefg'].map((name) => [`skills/${name}/SKILL.md`, name]));
  github.createRepository('acme/tools', { ...many, 'docs/read me.md': 'Docs' }, { license: 'MIT' });
  // The slash in the branch name makes the server try more than one beginning of the address as a
  // ref.
  github.commitFiles('acme/tools', 'feature/browser', sampleSkill('skills/browser/'));
  github.createRepository('hidden/tools', sampleSkill(), { private: true });
});
afterAll(async () => {
  await server.close();
  github.stop();
});

/**
 * Texts become bytes, and other values go to fflate as they are, so a test can pass a nested
 * folder or a pair of bytes and options.
 */
const zip = (files: Record<string, string | Zippable[string]>) =>
  Buffer.from(
    zipSync(
      Object.fromEntries(
        Object.entries(files).map(([path, file]) => [path, typeof file === 'string' ? Buffer.from(file) : file]),
      ),
    ),
  );
/**
 * The filename matters: a skill at the top of the archive is called “bundle” when its front matter
 * gives no name.
 */
const upload = (archive: Buffer) =>
  owner.call('POST', '/skills/import/upload', {
    org,
    filename: 'bundle.zip',
    data: `data:application/zip;base64,${archive.toString('base64')}`,
  });
/**
 * Without an org in `more` this runs in the owner's personal workspace, which has no GitHub
 * connection.
 */
const fromGithub = (url: string, more: object = {}) => owner.call('POST', '/skills/import/github', { url, ...more });
/**
 * Sends back what the preview proposes, as a person would who changes nothing. `more` is spread
 * last, so it can replace any of these fields, also the org.
 */
const commit = ({ id, name, description, categoryId, tags }: SkillImportPreview, more: object = {}, person = owner) =>
  person.call('POST', '/skills/import/commit', {
    previewId: id,
    org,
    name,
    description,
    categoryId,
    tags,
    visibility: 'private',
    ...more,
  });
const bytesOf = ({ files }: Skill) =>
  Object.fromEntries(files!.map(({ path, content }) => [path, Buffer.from(content)]));
const refusal = (sentence: RegExp) => ({ error: expect.stringMatching(sentence) });

describe('from a ZIP', () => {
  test('a skill arrives byte for byte, with what its front matter says', async () => {
    // A byte order mark, letters beyond ASCII and Windows line ends would each show a change made
    // while decoding or storing. The empty file has to survive as well.
    const more = { 'marked.txt': Buffer.from('\uFEFFGröße\r\n'), 'empty.md': Buffer.alloc(0) };
    const files = { ...sampleSkill(), ...more };
    // The skill lies two folders deep, and the macOS entry beside it must vanish without a
    // warning, as the empty list of warnings demands.
    const { preview } = (await upload(zip({ download: { browser: files }, '__MACOSX/._download': 'x' }))).body;
    expect(preview).toMatchObject({
      name: 'playwright-cli',
      description: expect.stringMatching(/^Automate/),
      warnings: [],
    });
    expect(preview.files[0]).toEqual({ path: 'SKILL.md', size: sampleSkill()['SKILL.md']!.length });
    const { skill } = (await commit(preview)).body;
    expect(bytesOf(skill)).toEqual(files);
    expect(skill).toMatchObject({
      origin: 'imported',
      sourceProvider: 'upload',
      sourceName: 'bundle.zip',
      publisher: null,
      fileCount: Object.keys(files).length,
    });
  });

  /** An archive of one file whose directory record has been changed. */
  function forged(content: string, change: (record: Buffer) => void): Buffer {
    const archive = zip({ 'SKILL.md': content });
    // This signature begins a record in the ZIP's central directory, and with one file there is
    // one such record. The subarray shares its memory with the archive, so what `change` writes
    // lands in the archive itself. Offsets in the cases below count from the start of this record:
    // flags at 8, checksum at 16, unpacked size at 24, place of the file at 42.
    change(archive.subarray(archive.lastIndexOf('PK\x01\x02')));
    return archive;
  }
  // Empty and uncompressed entries keep large counts small: 50,000 of them take at most 94 bytes
  // each, about 4.7 MB, so the archive stays below the 8 MB limit and is refused for its count.
  const numbered = (count: number, name: (n: number) => string) =>
    Object.fromEntries(
      Array.from({ length: count }, (_, n) => [name(n), [Buffer.alloc(0), { level: 0 }] as Zippable[string]]),
    );
  // An object can't hold one key twice, so the second name is patched in the finished bytes. Both
  // names have the same length, which keeps every offset right, and latin1 turns each byte into
  // one character and back without loss.
  const twice = () =>
    Buffer.from(
      zip({ 'SKILL.md': 'Kind', 'SKILL.xx': 'Evil' }).toString('latin1').replaceAll('SKILL.xx', 'SKILL.md'),
      'latin1',
    );

  // The archives are functions, so a large one is built only when its case runs. Several cases
  // pass a limit by exactly one: 8 MB plus a byte, SKILL.md plus 200 files, and 4 MB of text plus
  // the single byte in SKILL.md, which shows that text is summed over the files.
  test.each<[string, () => Buffer, RegExp]>([
    ['no ZIP', () => Buffer.from('Just a text'), /isn’t a ZIP/],
    ['a ZIP without its beginning', () => zip({ 'SKILL.md': 'x' }).subarray(20), /isn’t a ZIP/],
    ['over 8 MB', () => Buffer.alloc(8 * 1024 * 1024 + 1), /too large \(max 8MB\)/],
    ['encrypted', () => forged('x', (record) => record.writeUInt16LE(1, 8)), /encrypted/],
    [
      'a size that is too small',
      () => forged('x'.repeat(20_000_000), (record) => record.writeUInt32LE(10, 24)),
      /damaged: SKILL.md/,
    ],
    ['a size that is too large', () => forged('x', (record) => record.writeUInt32LE(10, 24)), /damaged: SKILL.md/],
    ['a wrong checksum', () => forged('x', (record) => record.writeUInt32LE(0, 16)), /damaged: SKILL.md/],
    ['a file beyond its end', () => forged('x', (record) => record.writeUInt32LE(99_999, 42)), /damaged: SKILL.md/],
    ['two entries of one name', twice, /two files at SKILL.md/],
    ['two names for one path', () => zip({ 'SKILL.md': '', 'a/b.md': '', 'a\\b.md': '' }), /two files at a\/b.md/],
    ['50,000 entries', () => zip(numbered(50_000, (n) => `${n}.png`)), /more than 5000 entries/],
    ['201 files', () => zip({ 'SKILL.md': '', ...numbered(200, (n) => `${n}.md`) }), /at most 200 files/],
    ['over 4 MB of text', () => zip({ 'SKILL.md': 'x', 'a.md': 'x'.repeat(4 * 1024 * 1024) }), /4 MB of text/],
    ['entry files only outside of it', () => zip({ '../SKILL.md': '', '/SKILL.md': '' }), /holds no SKILL.md/],
    ['skills side by side', () => zip({ 'a/SKILL.md': '', 'b/SKILL.md': '' }), /several skills \(“a”, “b”\)/],
    ['an entry file that is no text', () => zip({ 'SKILL.md': Buffer.from([0xff, 0xfe]) }), /UTF-8/],
  ])('%s is refused', async (_, archive, sentence) => {
    expect(await upload(archive())).toMatchObject({ status: 400, body: refusal(sentence) });
  });

  test('what a skill can’t hold is left out and named, and never unpacked', async () => {
    // The path s/../../climb.md starts in the skill's folder but leads out of it. For link.md, os
    // 3 means Unix, whose file mode sits in the upper 16 bits of the attributes, and 0o120000 in
    // it marks a symbolic link.
    const hostile = {
      '../up.md': '',
      '/etc/absolute.md': '',
      'C:\\drive.md': '',
      's/../../climb.md': '',
      'beside.md': '',
      's/.env': '',
      's/huge.png': 'x'.repeat(5_000_000),
      's/link.md': [Buffer.from('/etc/passwd'), { os: 3, attrs: 0o120777 << 16 }] as Zippable[string],
      's/latin.txt': Buffer.from('Größe', 'latin1'),
    };
    const { preview } = (await upload(zip({ 's/SKILL.md': 'Do it.', 's/inner/SKILL.md': '', ...hostile }))).body;
    // The outer SKILL.md makes s the skill, so the inner one is a plain file of it and no second
    // skill.
    expect(preview).toMatchObject({ name: 's', files: [{ path: 'SKILL.md' }, { path: 'inner/SKILL.md' }] });
    // Files outside the skill are named by their whole path, with backslashes turned into slashes,
    // and those inside it by their path from its folder.
    expect((preview as SkillImportPreview).warnings.map(({ message }) => message.split(' is left out')[0])).toEqual([
      ...['../up.md', '/etc/absolute.md', 'C:/drive.md', 's/../../climb.md', 'beside.md'],
      ...['.env', 'huge.png', 'link.md', 'latin.txt'],
    ]);
    const pictures = (await upload(zip({ 'SKILL.md': '', ...numbered(300, (n) => `${n}.png`) }))).body.preview;
    // The first 50 files get a warning each and the other 250 share one, so the list ends at 51.
    expect(pictures.warnings.slice(50)).toEqual([{ code: 'more', message: '250 more files are left out.' }]);
  });

  const broken = { name: 'bundle', warnings: [{ code: 'front_matter' }] };
  // Too many and too long at once: 30 tags of 51 or 52 characters, of which 20 remain, cut to 40.
  const tags = Array.from({ length: 30 }, (_, n) => `${n}${'t'.repeat(50)}`);
  // In the nested list, [a] is no text and becomes an empty tag, which is dropped, so only b is
  // left. The Windows case splits “a, b, a” at its commas and drops the repeated tag. In the long
  // name each emoji takes two code units, so x and 59 of them make 119. A cut at 120 would halve
  // the next one, and that half has to go too.
  test.each<[string, string, object]>([
    ['none', '# Title', { name: 'bundle', description: '', warnings: [] }],
    ['broken', '---\nname: [open\n---\n', broken],
    ['never closed', '---\nname: x\n', broken],
    ['a list', '---\n- a\n---\n', broken],
    [
      'values of other kinds',
      '---\nname: 2048\ndescription: {a: b}\ntags: [[a], b]\n---',
      { name: '2048', description: '', tags: ['b'] },
    ],
    [
      'written on Windows',
      '\uFEFF---\r\nname: Lint\r\ndescription: |\r\n  One\r\n  two\r\nlicense: MIT\r\nmetadata:\r\n  category: Testing\r\n  tags: a, b, a\r\n---\r\n',
      {
        name: 'Lint',
        description: 'One two',
        license: 'MIT',
        categoryId: 'testing',
        category: 'Testing',
        tags: ['a', 'b'],
      },
    ],
    [
      'too long',
      `---\nname: x${'😀'.repeat(100)}\ndescription: ${'d'.repeat(3000)}\ntags: [${tags}]\n---`,
      { name: `x${'😀'.repeat(59)}`, tags: tags.slice(0, 20).map((tag) => tag.slice(0, 40)) },
    ],
  ])('front matter: %s, and the preview can be committed', async (_, text, expected) => {
    const { preview } = (await upload(zip({ 'SKILL.md': text }))).body;
    expect(preview).toMatchObject(expected);
    // Shows that the shortened values also pass the checks of a save.
    expect((await commit(preview)).status).toBe(200);
  });
});

describe('from GitHub', () => {
  test('a folder on a branch with a slash is read at one commit, without an account, and stored as previewed', async () => {
    const sha = github.headOf('acme/tools', 'feature/browser');
    // Emptied in place, so that the log holds the requests of this import alone.
    github.requests.length = 0;
    const { preview } = (await fromGithub(`${REPOSITORY}/tree/feature/browser/skills/browser`)).body;
    const paths = github.requests.map(({ path }) => decodeURIComponent(path));
    // File reads at the expected commit are filtered out, so a read at any other would stay in the
    // list and fail the test. What remains shows the search for the ref: “feature” is no branch,
    // “feature/browser” is, and the rest of the address is the folder.
    expect(paths.filter((path) => !path.startsWith(`/raw/acme/tools/${sha}/skills/browser/`))).toEqual(
      ['', '/commits/feature', '/commits/feature/browser', `/git/trees/${sha}:skills/browser`].map(
        (path) => `/repos/acme/tools${path}`,
      ),
    );

    // The branch moves on and the server restarts before the commit, so the skill can match the
    // preview only if its files were stored with it.
    github.commitFiles('acme/tools', 'feature/browser', { 'skills/browser/SKILL.md': 'Changed' });
    await server.restart();
    const { skill } = (await commit(preview, { org: 'personal' })).body;
    // The count hasn't grown, so committing asks GitHub for nothing.
    expect(github.requests).toHaveLength(paths.length);
    expect(bytesOf(skill)).toEqual(sampleSkill());
    expect(skill.publisher).toEqual({ id: 'github:acme', name: 'acme' });
    expect(skill).toMatchObject({
      sourceProvider: 'github',
      sourceName: 'acme/tools',
      sourceRef: 'feature/browser',
      sourceCommit: sha,
      sourceUrl: `${REPOSITORY}/tree/${sha}/skills/browser`,
      license: 'MIT',
    });
  });

  test('a private repository takes the workspace’s connection, and its publisher shows only with its skill', async () => {
    const url = 'https://github.com/hidden/tools';
    expect((await fromGithub(url)).body).toMatchObject(refusal(/private: connect GitHub in Settings/));
    // With the org, the team's token opens the repository. The category is set for the filter on
    // design below.
    const { skill } = (await commit((await fromGithub(url, { org })).body.preview, { categoryId: 'design' })).body;
    expect(bytesOf(skill)).toEqual(sampleSkill());

    const publishers = async (person: TestPerson) =>
      (await person.call('GET', `/skills/catalog?org=${org}`)).body.catalog.publishers;
    expect(await publishers(owner)).toContainEqual({ id: 'github:hidden', name: 'hidden' });
    // The skill is private, so even a member of the same team must not learn of its publisher.
    expect(await publishers(member)).toEqual([]);
    // A plus in a query stands for a space, so the last search has a space in front and capitals,
    // and must find the skill all the same.
    for (const filter of ['publisherId=github:hidden', 'categoryId=design&mine=1', 'q=+HIDDEN/']) {
      expect((await owner.call('GET', `/skills?org=${org}&${filter}`)).body.skills).toMatchObject([{ id: skill.id }]);
    }
    expect((await member.call('GET', `/skills?org=${org}&mine=1`)).body.skills).toEqual([]);
  });

  test('a revoked token stands in the way of private repositories only', async () => {
    // Only the stub forgets the token. The server still sends it, is refused and tries again
    // without one, which is enough for a public repository.
    github.tokens.delete(token);
    onTestFinished(() => void github.issueToken('team', token));
    expect((await fromGithub(REPOSITORY, { org, path: 'skills/a' })).status).toBe(200);
    expect((await fromGithub('https://github.com/hidden/tools', { org })).body).toMatchObject(
      refusal(/Connect GitHub again/),
    );
  });

  // In the last two cases the address ends in skills. The folder b is added to that, while
  // skills/b already begins with it and is taken whole, so both lead to skills/b and not to
  // skills/skills/b.
  test.each([
    [`${REPOSITORY}.git`, '/skills/b/'],
    [' github.com/acme/tools/tree/main/skills/b?tab=readme#top ', undefined],
    [`${REPOSITORY}/blob/main/skills/b/SKILL.md`, undefined],
    [`${REPOSITORY}/tree/main/skills`, 'b'],
    [`${REPOSITORY}/tree/main/skills`, 'skills/b'],
  ])('%s with the folder %s names a skill', async (url, path) => {
    expect((await fromGithub(url, { path })).body.preview).toMatchObject({ name: 'b', sourceRef: 'main' });
  });

  // The address with %2F is decoded before it is split, so its “..” segments are found and
  // refused. For docs, which has no skill below it, the hint comes from a search of the whole
  // repository.
  test.each([
    ['https://github.com.example.com/acme/tools', /github.com address/],
    ['https://github.com@127.0.0.1/acme/tools', /github.com address/],
    [`${REPOSITORY}/blob/main/docs/read%20me.md`, /github.com address/],
    [`${REPOSITORY}/tree/main/..%2F..%2F..%2Fuser`, /isn’t the path of a folder/],
    ['https://github.com/acme/nothing', /acme\/nothing doesn’t exist/],
    [`${REPOSITORY}/tree/gone/skills`, /no branch, tag or commit/],
    [REPOSITORY, /at the top of that repository, but there is one in “skills\/a”, .*“skills\/e” and 2 more/],
    [`${REPOSITORY}/tree/main/docs`, /no SKILL.md in docs, but there is one in “skills\/a”/],
    [`${REPOSITORY}/tree/main/nowhere`, /no SKILL.md in nowhere/],
  ])('%s is refused', async (url, sentence) => {
    expect((await fromGithub(url)).body).toMatchObject(refusal(sentence));
  });

  // The file skills/a/SKILL.md is one byte long. The redirect's body “a” has that very size, so it
  // is refused for its status alone, while the last reply has the right status and too many bytes.
  test.each([
    ['GET /repos/:owner/:repo', new Reply(403, {}, { 'x-ratelimit-remaining': '0' }), /rate limit.*Settings/],
    ['GET /raw/*file', new Reply(429), /rate limit/],
    ['GET /raw/*file', new Reply(302, 'a', { location: '/user' }), /didn’t hand out skills\/a\/SKILL.md/],
    ['GET /raw/*file', new Reply(200, 'Longer than its tree says'), /didn’t hand out/],
  ])('trouble at %s is a sentence', async (route, reply, sentence) => {
    onTestFinished(github.route(route, () => reply));
    expect(await fromGithub(REPOSITORY, { path: 'skills/a' })).toMatchObject({ status: 502, body: refusal(sentence) });
  });

  test('links and submodules are left out', async () => {
    // Left unencoded, the # or the ? in this name would cut the address short when the file is
    // read.
    github.commitFiles('acme/tools', 'links', { 'skills/a/50% #1?.md': 'Odd name' });
    github.changeBranch('acme/tools', 'links', (git, folder) => {
      symlinkSync('../../docs/read me.md', join(folder, 'skills/a/link.md'));
      git('add', '-A');
      // Mode 160000 marks a submodule. Writing it straight into the index with a made-up commit id
      // saves setting up a second repository.
      git('update-index', '--add', '--cacheinfo', `160000,${'1'.repeat(40)},skills/a/module.js`);
      git('commit', '-q', '-m', 'Link');
    });
    expect((await fromGithub(`${REPOSITORY}/tree/links/skills/a`)).body.preview).toMatchObject({
      files: [{ path: 'SKILL.md' }, { path: '50% #1?.md' }],
      warnings: ['link.md', 'module.js'].map((file) => ({ code: 'link', file })),
    });
  });
});

test('a preview is its creator’s in its workspace, makes one skill, and ends after an hour', async () => {
  const make = async () => (await upload(zip({ 'once/SKILL.md': 'x' }))).body.preview;
  const preview = await make();
  expect((await commit(preview, {}, member)).status).toBe(404);
  expect((await commit(preview, { org: 'personal' })).status).toBe(404);
  // Two commits at the same moment must both succeed with the same skill, and the list below must
  // hold it once.
  const [first, second] = await Promise.all([commit(preview), commit(preview)]);
  expect(second.body.skill.id).toBe(first.body.skill.id);
  expect((await owner.call('GET', `/skills?org=${org}&q=once&mine=1`)).body.skills).toHaveLength(1);

  const late = await make();
  // There is no condition, so the previews that earlier tests left behind run out as well.
  server.ctx.db.prepare('UPDATE skill_previews SET expires_at = expires_at - ?').run(60 * 60_000);
  expect((await commit(late)).body).toMatchObject(refusal(/has expired/));
  await make();
  // Only the preview just made is left, so the expired rows must be gone by the time a new one is
  // stored.
  expect(server.ctx.db.prepare('SELECT count(*) FROM skill_previews').pluck().get()).toBe(1);
});
