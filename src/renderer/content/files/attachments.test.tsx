// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TabNav } from '../../api/tab-nav';
import { installDesktop } from '../../testing/desktop';

// Static imports run before any statement of a module, so the code under test is imported
// dynamically further down, once the desktop, `matchMedia` and the token getter are in place.
installDesktop();
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
(await import('../../api/token')).setTokenGetter(async () => 'token');
const { TabNavContext } = await import('../../api/tab-nav');
const { WordsOnlyContext } = await import('../../lib/drawn-later');
const { AttachmentList, docViewerFile, issueViewerFile, rememberRoomUpload, roomViewerFile, skillViewerFile } =
  await import('./attachments');

URL.createObjectURL = () => 'blob:made';
URL.revokeObjectURL = () => {};
/**
 * Makes a new Response for each call, because a body can be read only once.
 */
const asked = vi.fn<typeof fetch>(async () => new Response('content'));
// `mockClear` forgets the calls but keeps the implementation, so each test counts its own requests
// from zero.
beforeEach(() => {
  asked.mockClear();
  vi.stubGlobal('fetch', asked);
});
afterEach(cleanup);

/**
 * The id doubles as the name. 1536 bytes are 1.5 KB, which the list rounds to the "2 KB" expected
 * below.
 */
const attachment = (id: string, fields = {}) => ({ id, name: id, mime: '', size: 1536, url: '', ...fields });
/**
 * Requests to the app's own API are cut down to their path, while an address on the web stays
 * whole.
 */
const addresses = () => asked.mock.calls.map(([address]) => String(address).replace('http://127.0.0.1:1/api', ''));

test.each([
  ['a person’s upload', () => roomViewerFile('r', attachment('up')), ['/rooms/r/uploads/up']],
  [
    'what an agent made',
    () => roomViewerFile('r', attachment('made', { url: '/api/rooms/r/agents/a/artifacts/download?path=a.png' })),
    ['/rooms/r/agents/a/artifacts/download?path=a.png'],
  ],
  ['a file of an issue', () => issueViewerFile('i', attachment('f 1')), ['/issues/i/attachments/f%201']],
  [
    'a file on the web',
    () => roomViewerFile('r', attachment('web', { url: 'https://a.example/a' })),
    ['https://a.example/a'],
  ],
  ['a doc', () => docViewerFile({ id: 'd', title: 'Plan' }), []],
])('%s is fetched from where it is kept, once', async (_, make, from) => {
  // Each call of `make` builds a new viewer file, so the second load can go without a request only
  // if the content is kept by place and id, not by object. A doc makes no request at all, as its
  // `load` gives an empty Blob.
  await make().load();
  await make().load();
  expect(addresses()).toEqual(from);
});

test('a file that was just uploaded from here needs no download', async () => {
  const own = new Blob(['own']);
  rememberRoomUpload('r', 'fresh', own);
  // `toBe` checks identity: the very Blob that was handed over comes back, not a copy of its
  // content.
  expect(await roomViewerFile('r', attachment('fresh')).load()).toBe(own);
  expect(asked).not.toHaveBeenCalled();
});

test('pictures show themselves, files and docs open, skills are only named', async () => {
  const openTab = vi.fn();
  // The slash in the doc's id is there to show that ids are encoded: `d/1` has to open
  // `/docs/d%2F1`.
  const files = [
    roomViewerFile('r', attachment('shot.png', { mime: 'image/png', url: 'https://a.example/shot.png' })),
    roomViewerFile('r', attachment('notes.txt')),
    docViewerFile({ id: 'd/1', title: 'Plan' }),
    skillViewerFile({ id: 's', name: 'Review', pinnedRevision: 3 }),
  ];
  render(
    <TabNavContext value={{ openTab } as Partial<TabNav> as TabNav}>
      <AttachmentList files={files} />
    </TabNavContext>,
  );
  expect(screen.getByRole<HTMLImageElement>('img').src).toBe('https://a.example/shot.png');
  expect(asked).not.toHaveBeenCalled();
  fireEvent.click(screen.getByTitle('Open Plan'));
  expect(openTab).toHaveBeenCalledWith('/docs/d%2F1');
  // A skill's chip is given no `onOpen`, so a click on it must not bring up the viewer.
  fireEvent.click(screen.getByText('Review · v3'));
  expect(screen.queryByRole('dialog')).toBe(null);

  expect(screen.getByText('2 KB')).toBeTruthy();
  // The asynchronous `act` lets the load that opening starts settle before the dialog is looked
  // at.
  await act(async () => void fireEvent.click(screen.getByTitle('Preview notes.txt')));
  expect(screen.getByRole('dialog', { name: 'notes.txt' })).toBeTruthy();
  // Four files are listed, but the viewer counts only the picture and the text, so `notes.txt` is
  // the second of two.
  expect(screen.getByText('2 / 2')).toBeTruthy();
});

test('nothing is loaded of a picture whose row is only read for a search', () => {
  // An address of this form is loaded through `fetch`, as the first test shows, so any attempt to
  // get the picture would turn up in `asked`.
  const made = { mime: 'image/png', url: '/api/rooms/r/agents/a/artifacts/download?path=a.png' };
  const list = (
    <AttachmentList
      files={[roomViewerFile('r', attachment('a.png', made)), roomViewerFile('r', attachment('notes.txt'))]}
    />
  );
  const { container } = render(<WordsOnlyContext value={true}>{list}</WordsOnlyContext>);
  expect([asked.mock.calls, screen.queryByRole('img')]).toEqual([[], null]);
  // The words are those that stand there when it is drawn.
  expect(container.textContent).toBe('notes.txt 2 KB');
});

test('in a composer each one can be taken out again', () => {
  const remove = vi.fn();
  const files = [
    roomViewerFile('r', attachment('a.png', { mime: 'image/png' })),
    roomViewerFile('r', attachment('b.txt')),
    docViewerFile({ id: 'c', title: 'c' }),
    skillViewerFile({ id: 'd', name: 'd' }),
  ];
  render(<AttachmentList compact files={files} thumbUrls={{ 'a.png': 'blob:local' }} onRemove={remove} />);
  for (const button of screen.getAllByRole('button', { name: /^Remove / })) fireEvent.click(button);
  // `flat` joins the arguments of all calls, so this also proves that `onRemove` gets the id and
  // nothing else, for docs and skills as well as files.
  expect(remove.mock.calls.flat()).toEqual(['a.png', 'b.txt', 'c', 'd']);
});
