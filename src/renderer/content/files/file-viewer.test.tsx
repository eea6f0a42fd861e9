// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';
import type { ViewerFile } from './file-viewer';

// Has to run before the viewer is imported, hence the dynamic import below.
installDesktop();
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));
const { FileViewer } = await import('./file-viewer');

// jsdom has no object addresses, so both functions are supplied here. `createObjectURL` is a new
// mock for each test, which lets a test read its calls without those of earlier ones.
URL.revokeObjectURL = () => {};
beforeEach(() => {
  URL.createObjectURL = vi.fn(() => 'blob:made');
});
afterEach(cleanup);

/**
 * With an empty `mime` the name alone decides the kind, and the content names its file, so a test
 * can tell whose text is on screen.
 */
const file = (name: string, fields: Partial<ViewerFile> = {}): ViewerFile => ({
  id: name,
  name,
  mime: '',
  size: 0,
  load: async () => new Blob([`The text of ${name}`]),
  ...fields,
});
const close = vi.fn();

/**
 * Plays the caller: `FileViewer` doesn't keep the current file itself, so the arrow keys have an
 * effect only when the id comes back as `activeId`.
 */
function Viewer({ files, first }: { files: ViewerFile[]; first?: string }) {
  const [active, setActive] = useState(first);
  return <FileViewer files={files} activeId={active} onActiveId={setActive} onClose={close} />;
}
const show = async (files: ViewerFile[], first?: string) => {
  await act(async () => void render(<Viewer files={files} first={first} />));
  // A second round for what starts only after the first render has settled, such as reading the
  // text out of the loaded Blob.
  await act(async () => {});
};
/**
 * The event is sent to `window`, which is not an Element, so the viewer's check for a surrounding
 * dialog doesn't apply.
 */
const press = (key: string) => act(async () => void fireEvent.keyDown(window, { key }));

test('the arrow keys go round, Escape closes', async () => {
  // The id `unknown` is in no file, so the viewer starts at the first. From there left wraps to
  // the third, and two steps right lead over the first to the second.
  await show(
    ['a.txt', 'b.txt', 'c.txt'].map((name) => file(name)),
    'unknown',
  );
  const shown = () => `${screen.getByRole('heading').textContent} ${screen.getByText(/ \/ 3/).textContent}`;
  expect(shown()).toBe('a.txt 1 / 3');
  await press('ArrowLeft');
  expect(shown()).toBe('c.txt 3 / 3');
  await press('ArrowRight');
  await press('ArrowRight');
  expect(shown()).toBe('b.txt 2 / 3');
  await act(async () => {});
  expect(screen.getByText('The text of b.txt')).toBeTruthy();
  await press('Escape');
  expect(close).toHaveBeenCalledTimes(1);
});

test('the strip of files follows to the current one', async () => {
  const scrollTo = vi.fn();
  Element.prototype.scrollTo = scrollTo;
  // jsdom does no layout and reports 0 for each offset. Only the button of `c.txt` is given a
  // place, so a scroll to 900 proves that the strip went to that one.
  vi.spyOn(HTMLElement.prototype, 'offsetLeft', 'get').mockImplementation(function (this: HTMLElement) {
    return this.textContent === 'c.txt' ? 900 : 0;
  });
  await show(['a.txt', 'b.txt', 'c.txt'].map((name) => file(name)));
  await press('ArrowLeft');
  expect(scrollTo).toHaveBeenLastCalledWith({ left: 900 });
});

test('the arrow keys stay with a dialog over the viewer, and with what has used them', async () => {
  await show([file('a.txt'), file('b.txt')]);
  // Rendered beside the viewer, so it's a dialog that doesn't contain the viewer's body.
  render(<div role="dialog" aria-label="Palette" />);
  // `fireEvent` returns false once a listener has called `preventDefault`, so true means that the
  // viewer didn't take the key.
  const isLeftAlone = fireEvent.keyDown(screen.getByLabelText('Palette'), { key: 'ArrowRight' });
  const tab = screen.getByRole('button', { name: 'Next file' });
  // Listens on the button itself and so runs before the event bubbles up to `window`, where the
  // viewer finds it already used.
  tab.addEventListener('keydown', (event) => event.preventDefault());
  fireEvent.keyDown(tab, { key: 'ArrowRight' });
  expect([isLeftAlone, screen.getByRole('heading').textContent]).toEqual([true, 'a.txt']);
});

test('a picture that the browser can’t read is offered for saving', async () => {
  await show([file('photo.heic', { mime: 'image/heic' })]);
  // jsdom doesn't load pictures, so the failure has to be sent by hand.
  fireEvent.error(await screen.findByAltText('photo.heic'));
  expect(screen.getByText(/preview not available/)).toBeTruthy();
});

test('a file that can’t be opened says why and is tried again', async () => {
  // Three answers in turn: an error with a message that is shown as it is, one without a message
  // that gets the general text, and then the content.
  const load = vi
    .fn<() => Promise<Blob>>()
    .mockRejectedValueOnce(new Error('Failed to load attachment'))
    .mockRejectedValueOnce(new Error())
    .mockResolvedValue(new Blob(['Back'], { type: 'text/plain' }));
  await show([file('notes', { load })]);
  const download = screen.getByRole<HTMLButtonElement>('button', { name: 'Download' });
  expect(screen.getByText('Failed to load attachment')).toBeTruthy();
  expect(download.disabled).toBe(true);
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  expect(screen.getByText("Couldn't open this file")).toBeTruthy();
  await act(async () => void fireEvent.click(screen.getByText('Try again')));
  await act(async () => {});
  expect(screen.getByText('Back')).toBeTruthy();
  // The file itself has size 0, so the 4 bytes come from the loaded Blob.
  expect(screen.getByText('4 B · Text')).toBeTruthy();
});

test('a picture with an address of its own is there before its file, and stays when that fails', async () => {
  const url = 'https://files.example/a.png';
  // The viewer starts this load at once, but its failure stays unseen as long as the picture is
  // shown from its address. Only saving needs the content and brings the error up.
  const load = vi.fn(async () => Promise.reject(new Error('Failed')));
  await show([file('a.png', { url, load, size: 10_000 })]);
  expect(screen.getByRole<HTMLImageElement>('img').src).toBe(url);
  // 10,000 bytes are 9.77 KB, and below 10 KB one decimal is kept.
  expect(screen.getByText('9.8 KB · Image')).toBeTruthy();
  expect(screen.queryByText('Failed')).toBe(null);

  await act(async () => void fireEvent.click(screen.getByText('Download')));
  expect(screen.getByText('Failed')).toBeTruthy();
});

test('a press while the file is still coming doesn’t save it twice', async () => {
  // Saving ends in a click on a link, so the number of clicks is the number of saved files.
  const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  // Replaced at each load. The viewer has already started one when the button is pressed, so by
  // the end this settles the load that saving began.
  let arrive = (_: Blob) => {};
  const load = () => new Promise<Blob>((resolve) => (arrive = resolve));
  await show([file('a.png', { url: 'https://files.example/a.png', load })]);
  const button = screen.getByRole('button', { name: 'Download' });
  await act(async () => {
    fireEvent.click(button);
    fireEvent.click(button);
  });
  expect(screen.getByText('Saving…')).toBeTruthy();
  await act(async () => arrive(new Blob(['a'])));
  expect(click).toHaveBeenCalledTimes(1);
  expect(screen.getByText('Saved')).toBeTruthy();
});

test('a file that was saved is offered again after a look at another', async () => {
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {});
  await show([file('a.txt'), file('b.txt')]);
  await act(async () => void fireEvent.click(screen.getByText('Download')));
  // `getByText` throws when nothing is found, so it serves as a check without `expect`.
  screen.getByText('Saved');
  await press('ArrowRight');
  await press('ArrowLeft');
  expect(screen.getByRole('heading').textContent).toBe('a.txt');
  screen.getByText('Download');
});

test('a page under the name of a PDF never runs as a page', async () => {
  // The content says `text/html` although name and type say PDF. A browser goes by the Blob's type
  // when it opens an object address, so that type would let the script run.
  const page = new Blob(['<script>alert(1)</script>'], { type: 'text/html' });
  await show([file('a.pdf', { mime: 'application/pdf', load: async () => page })]);
  const shown = vi.mocked(URL.createObjectURL).mock.calls.map(([blob]) => (blob as Blob).type);
  // Looks at the address made last, as the unchanged Blob may have been given one before.
  expect(shown.at(-1)).toBe('application/pdf');
  expect(document.querySelector('iframe')?.title).toBe('a.pdf');
});

// Each case is a page and whether the viewer should offer to load its pictures. Links, imported
// styles and fonts don't count, nor do pictures that are embedded as data.
test.each([
  ['<img alt="" src="https://a.example/?data">', true],
  ['<svg xmlns="http://www.w3.org/2000/svg"><image href="//a.example/1.png" /></svg>', true],
  ['<style>body { background: url(https://a.example/1.png) }</style>', true],
  [`<p style='background: url("https://a.example/1.png")'>`, true],
  ['<img alt="" srcset="data:image/gif;base64,R0 1x, https://a.example/2.png 2x">', true],
  ['<a href="https://a.example" style="color: red">More</a><img src="data:image/gif;base64,R0">', false],
  ['<style>@import url(https://a.example/a.css); @font-face { src: url(https://a.example/b) }</style>', false],
])('a page loads nothing from other sites unasked: %s', async (html, isAsked) => {
  await show([file('a.html', { mime: 'text/html', load: async () => new Blob([html]) })]);
  // Reads the allowed picture sources from the policy inside the frame's own document.
  const policy = () => /img-src ([^;]*);/.exec(document.querySelector('iframe')!.srcdoc)?.[1];
  // Holds for every case, with or without the offer: until someone agrees, only embedded pictures
  // are allowed.
  await vi.waitFor(() => expect(policy()).toBe('data: blob:'));
  const button = screen.queryByRole('button', { name: 'Load them' });
  expect(button !== null).toBe(isAsked);
  if (!button) return;
  await act(async () => void fireEvent.click(button));
  // After consent the policy no longer has an `img-src` rule of this form, so the pattern finds
  // nothing.
  expect(policy()).toBe(undefined);
});
