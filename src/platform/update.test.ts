import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeFolder } from '../../test/remove-folder';
import { createUpdateFacility } from './update';

let folder: string;
let app: string;
let server: Server;
let feedUrl: string;
/** What the feed's folder holds. */
let files: Record<string, Buffer | string>;
let requests: string[];
/** Where all requests are sent on to. */
let moved: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-update-'));
  app = join(folder, 'Nuvra');
  mkdirSync(app);
  writeFileSync(join(app, 'version'), '1.0.0');
  files = {};
  requests = [];
  moved = '';
  server = createServer((request, response) => {
    const name = request.url!.replace('/feed/', '');
    requests.push(name);
    const body = files[name.startsWith('latest') ? 'feed' : name];
    if (moved && request.url !== moved) return response.writeHead(302, { Location: moved }).end();
    response.writeHead(body === undefined ? 404 : 200).end(body);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  feedUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/feed`;
});

afterEach(() => {
  server.close();
  removeFolder(folder);
});

/** Puts a package and its feed on the server. */
function publish(version: string, sha512?: string): void {
  const content = join(folder, 'content', `Nuvra-${version}`);
  mkdirSync(content, { recursive: true });
  writeFileSync(join(content, 'version'), version);
  const packed = execFileSync('tar', ['-czf', '-', '-C', join(folder, 'content'), `Nuvra-${version}`]);
  const sum = sha512 ?? createHash('sha512').update(packed).digest('base64');
  files = { feed: `version: ${version}\npath: Nuvra.tar.gz\nsha512: ${sum}\n`, 'Nuvra.tar.gz': packed };
}

const facility = () => createUpdateFacility({ feedUrl, appFolder: app, relaunch: ['true'] });

test('a package other than the one that the feed describes is thrown away unopened', async () => {
  publish('2.0.0', createHash('sha512').update('something else').digest('base64'));
  const update = facility();
  expect(await update.check()).toEqual({ version: '2.0.0' });
  await expect(update.download()).rejects.toThrow('is not the one that its feed describes');
  expect(existsSync(`${app}.update`)).toBe(false);
  await expect(update.installOnExit({ restart: true })).rejects.toThrow('No update has been downloaded.');
});

test('a version is fetched once, and a newer one after it', async () => {
  publish('2.0.0');
  const update = facility();
  await update.check();
  await Promise.all([update.download(), update.download()]);
  await update.download();
  expect(requests.filter((name) => name === 'Nuvra.tar.gz')).toHaveLength(1);
  publish('2.1.0');
  await update.check();
  await update.download();
  expect(requests.filter((name) => name === 'Nuvra.tar.gz')).toHaveLength(2);
});

test.each([
  ['a missing feed', () => {}, 'answered with error 404'],
  ['a feed without a check sum', () => Object.assign(files, { feed: 'version: 2.0.0\npath: a.tar.gz' }), 'incomplete'],
])('%s fails with a sentence', async (_name, prepare, sentence) => {
  prepare();
  await expect(facility().check()).rejects.toThrow(sentence);
});

test('a feed that has moved is followed, but not to an unencrypted place', async () => {
  publish('2.0.0');
  moved = '/feed/latest-of-today';
  expect(await facility().check()).toEqual({ version: '2.0.0' });
  moved = 'http://updates.example.com/latest';
  await expect(facility().check()).rejects.toThrow('encrypted connection');
});

test('an unencrypted feed elsewhere is refused', async () => {
  const update = createUpdateFacility({ feedUrl: 'http://updates.example.com', appFolder: app, relaunch: ['true'] });
  await expect(update.check()).rejects.toThrow('encrypted connection');
});

/** An application that takes the update and ends; started again, it says so beside its folder. */
async function runAndEnd(script: string): Promise<void> {
  const program = `
    import { createUpdateFacility } from ${JSON.stringify(resolve(import.meta.dirname, 'update.ts'))};
    const relaunch = [process.execPath, '-e', 'require("fs").writeFileSync(process.argv[1], "again")', ${JSON.stringify(join(folder, 'started'))}];
    const update = createUpdateFacility({ feedUrl: '${feedUrl}', appFolder: ${JSON.stringify(app)}, relaunch });
    await update.check();
    await update.download();
    ${script}`;
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program], {
    stdio: 'inherit',
  });
  expect(await once(child, 'exit')).toEqual([0, null]);
}

const versionInPlace = () => (existsSync(join(app, 'version')) ? readFileSync(join(app, 'version'), 'utf8') : null);

test('the new version takes the place of the old one once the application has ended, and starts', async () => {
  publish('2.0.0');
  await runAndEnd('await update.installOnExit({ restart: false }); await update.installOnExit({ restart: true });');
  await vi.waitFor(() => expect(existsSync(join(folder, 'started'))).toBe(true));
  expect(versionInPlace()).toBe('2.0.0');
  await vi.waitFor(() => expect(existsSync(`${app}.old`) || existsSync(`${app}.update`)).toBe(false));
});

test('a swap that fails leaves the running version where it was', async () => {
  publish('2.0.0');
  const remove = `(await import('node:fs')).rmSync(${JSON.stringify(`${app}.update/app`)}, { recursive: true });`;
  await runAndEnd(`await update.installOnExit({ restart: true }); ${remove}`);
  await vi.waitFor(() => expect(existsSync(join(folder, 'started'))).toBe(true));
  expect(versionInPlace()).toBe('1.0.0');
});
