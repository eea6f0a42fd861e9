import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PageServer, servePages } from './page-server';

let folder: string;
let server: PageServer;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'nuvra-pages-'));
  const pages = join(folder, 'pages');
  mkdirSync(join(pages, 'assets'), { recursive: true });
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  writeFileSync(join(pages, 'index.html'), 'index');
  writeFileSync(join(pages, 'assets/index-DiwrgTda.css'), 'style');
  writeFileSync(join(pages, 'mark.svg'), 'mark');
  server = await servePages({ pages, host: 'nuvra.localhost', serverOrigin: 'http://10.0.0.5:4774' });
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true, force: true });
});

/** Asks with the path as it stands: a client of today would tidy it up first. */
function get(path: string, host = 'nuvra.localhost') {
  return new Promise<{ status?: number; headers: Record<string, unknown>; body: string }>((done, fail) => {
    request({ port: server.port, host: '127.0.0.1', path, headers: { host } }, (response) => {
      let body = '';
      response.on('data', (chunk) => {
        body += chunk;
      });
      response.on('end', () => done({ status: response.statusCode, headers: response.headers, body }));
    })
      .on('error', fail)
      .end();
  });
}

test.each([
  ['/', 'index'],
  ['/room/a%20b?tab=1', 'index'],
  ['/assets/index-DiwrgTda.css', 'style'],
  ['/assets/gone.js', 'index'],
  ['/../secret.txt', 'index'],
  ['/..%2fsecret.txt', 'index'],
  ['/assets/%2e%2e/%2e%2e/secret.txt', 'index'],
  ['/mark.svg%00', 'index'],
])('%s is answered with the %s', async (path, body) => {
  expect(await get(path)).toMatchObject({ status: 200, body });
});

test('files say what they are, how long they stay right and what pages may load', async () => {
  const { headers: page } = await get('/');
  expect(page).toMatchObject({ 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-cache' });
  const policy = String(page['content-security-policy']).split('; ');
  expect(policy).toContain("script-src 'self'");
  expect(policy).toContain("form-action 'none'");
  expect(policy).toContain("img-src 'self' data: blob: https: http://10.0.0.5:4774 ws://10.0.0.5:4774");
  const { headers: asset } = await get('/assets/index-DiwrgTda.css');
  expect(asset).toMatchObject({ 'content-type': 'text/css; charset=utf-8' });
  expect(asset['cache-control']).toContain('immutable');
});

test('requests under another name and broken ones are refused', async () => {
  expect((await get('/', 'evil.example.com')).status).toBe(421);
  expect((await get('/', `127.0.0.1:${server.port}`)).status).toBe(421);
  expect((await get('/%')).status).toBe(400);
});
