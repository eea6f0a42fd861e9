// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

installDesktop();
const { artifactFileName, directFileUrl, isArtifactPath, parseAuthedArtifact, parseRoomUpload } = await import(
  './media-address'
);

// The downloads in the second table ask for a token.
(await import('../../api/token')).setTokenGetter(async () => 'token');

const asked = vi.fn(async () => new Response('file'));
beforeEach(() => {
  asked.mockClear();
  vi.stubGlobal('fetch', asked);
});
/**
 * The expected paths below leave out this prefix.
 */
const API = 'http://127.0.0.1:1/api';

// A full address is reduced to its path, so its query doesn't matter, while a relative one is
// matched whole and fails with a query. Ids that decode to dots are refused, and so is a broken
// escape.
test.each([
  ['/api/rooms/r/uploads/f', { roomId: 'r', fileId: 'f' }],
  ['/API/rooms/r%20s/uploads/a%2Fb%3F/', { roomId: 'r s', fileId: 'a/b?' }],
  ['https://elsewhere.example/api/rooms/r/uploads/f?x=1', { roomId: 'r', fileId: 'f' }],
  ['/api/rooms/r/uploads/f?x=1', null],
  ['/api/rooms/r/uploads/..', null],
  ['/api/rooms/r/uploads/%2e%2e', null],
  ['/api/rooms/%2E/uploads/f', null],
  ['https://elsewhere.example/api/rooms/x/../r/uploads/f/g', null],
  ['/api/rooms/r/uploads/%', null],
  ['http://', null],
])('the upload that %s names', (source, upload) => {
  expect(parseRoomUpload(source)).toEqual(upload);
});

// Ids are decoded once and encoded once: %252e%252e becomes %2e%2e and then %252e%252e again, so
// it can't turn into dots. In the query, a space comes out as a plus sign. A null path means that
// no download is offered.
test.each([
  [
    '/api/rooms/r/agents/a%20b/artifacts/download?path=out%2Fa%20b.png',
    '/rooms/r/agents/a%20b/artifacts/download?path=out%2Fa+b.png',
  ],
  ['api/issues/i/artifacts/x%2Fy', '/issues/i/artifacts/x%2Fy'],
  ['https://elsewhere.example/api/automations/runs/r/artifacts/a/?v=2', '/automations/runs/r/artifacts/a'],
  ['/api/rooms/r/agents/a/artifacts/download', null],
  ['/api/rooms/r/agents/a/artifacts/download?path=', null],
  ['/api/issues/i/artifacts/x/y', null],
  ['/api/issues/i/artifacts/%252e%252e', '/issues/i/artifacts/%252e%252e'],
  ['/api/issues/%E0/artifacts/x', null],
])('%s is downloaded with the sign-in, its ids encoded once', async (source, path) => {
  const load = parseAuthedArtifact(source);
  // Parsing only prepares the call; the request starts when the returned function runs.
  expect(asked).not.toHaveBeenCalled();
  await load?.();
  expect(asked.mock.calls.map((call) => (call as unknown[])[0])).toEqual(path ? [API + path] : []);
});

// Upload and artifact paths are refused on any origin. The attachment matches neither pattern, but
// is refused for lying under /api/ on the server's own origin.
test.each([
  ['https://files.example/a.png', true],
  ['http://127.0.0.1:1/public/a.png', true],
  ['http://127.0.0.1:1/api/issues/i/attachments/a', false],
  ['https://elsewhere.example/api/rooms/r/uploads/f', false],
  ['/api/rooms/r/uploads/f', false],
  ['data:text/html,x', false],
  ['javascript:alert(1)', false],
  ['', false],
  [undefined, false],
])('%s opens without signing in: %s', (address, direct) => {
  expect(directFileUrl(address)).toBe(direct ? address : undefined);
  // Applying the function to its own result changes nothing, so an address may pass through it
  // twice.
  expect(directFileUrl(directFileUrl(address))).toBe(directFileUrl(address));
});

test('files that an agent names before they can be fetched', () => {
  const paths = ['artifacts/a.png', ' ./artifacts/a.png', '/opt/cursor/artifacts/a.png', '/artifacts/a.png', 'a.png'];
  // Surrounding blanks are ignored, but a leading slash counts only with the full
  // /opt/cursor/artifacts/ prefix.
  expect(paths.map(isArtifactPath)).toEqual([true, true, true, false, false]);
  // A path ending in a slash has an empty last part and gets the fallback name; 300 letters are
  // cut to 200.
  expect(['artifacts/', 'artifacts/a.png', `x/${'n'.repeat(300)}`].map(artifactFileName)).toEqual([
    'artifact',
    'a.png',
    'n'.repeat(200),
  ]);
});
