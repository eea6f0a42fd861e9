// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

// Static imports are evaluated before any statement here, so the modules that should find this set
// up are loaded with await import below.
installDesktop();
(await import('../../api/token')).setTokenGetter(async () => 'token');
const { AuthMedia } = await import('./auth-media');

const asked = vi.fn<typeof fetch>();
const released: string[] = [];
let made = 0;
// The counter isn't reset, so object addresses stay distinct across tests.
beforeEach(() => {
  asked.mockReset();
  released.length = 0;
  vi.stubGlobal('fetch', asked);
  URL.createObjectURL = () => `blob:${++made}`;
  URL.revokeObjectURL = (url) => released.push(url);
});
// Unmounts what a test rendered, so the next test's screen queries don't find it.
afterEach(cleanup);

test('an upload is fetched with the sign-in, opens on a press, and is there at once when it comes back', async () => {
  // Holds the promise's resolver, so the test decides when the download ends and can look at the
  // waiting state first.
  let answer = (_: Response) => {};
  asked.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const open = vi.fn();
  const picture = <AuthMedia kind="img" src="/api/rooms/r/uploads/a%20b" alt=" shot " onOpenUpload={open} />;
  const view = render(picture);
  // An empty act lets pending promises and effects run. The answer is still held back, so only the
  // wordless placeholder is there.
  await act(async () => {});
  expect(view.container.textContent).toBe('');
  expect(view.container.querySelector('img')).toBe(null);
  await act(async () => answer(new Response('picture')));
  expect(asked.mock.calls[0]).toMatchObject([
    'http://127.0.0.1:1/api/rooms/r/uploads/a%20b',
    { headers: { Authorization: 'Bearer token' } },
  ]);

  const shown = screen.getByRole('img') as HTMLImageElement;
  // jsdom loads no pictures by default, so the natural size is set by hand; the load handler
  // ignores a size of zero.
  Object.defineProperties(shown, { naturalWidth: { value: 840 }, naturalHeight: { value: 840 } });
  fireEvent.load(shown);
  fireEvent.click(screen.getByRole('button', { name: 'Preview shot' }));
  // The id arrives decoded, from a%20b to "a b", and the name trimmed. An upload has no direct
  // address, hence the undefined url.
  expect(open).toHaveBeenCalledWith({ roomId: 'r', fileId: 'a b', name: 'shot', url: undefined });

  view.unmount();
  expect(released).toEqual([shown.src]);
  render(picture);
  // The size was remembered under the address: 840 high against a limit of 420 halves the width to
  // 420. No waiting is needed, as the file is still at hand.
  expect(screen.getByRole<HTMLImageElement>('img').style).toMatchObject({ width: '420px', aspectRatio: '840 / 840' });
  expect(asked).toHaveBeenCalledTimes(1);
});

test('what an agent names on another site loads on a click, and in what people wrote at once', () => {
  const src = 'https://a.example/p.png?told=secret';
  const view = render(<AuthMedia kind="img" src={src} alt="chart" byAgent />);
  expect(view.container.querySelector('img')).toBe(null);
  fireEvent.click(screen.getByRole('button', { name: 'Load chart from a.example' }));
  expect(screen.getByRole<HTMLImageElement>('img').src).toBe(src);
  // It comes back as the person left it, when a list draws it anew.
  view.unmount();
  // The first address was allowed above, the second isn't marked as an agent's, and the third
  // holds its own data and so names no other site.
  render(
    <>
      <AuthMedia kind="img" src={src} byAgent />
      <AuthMedia kind="img" src="https://a.example/other.png" />
      <AuthMedia kind="img" src="data:image/png;base64,AAAA" byAgent />
    </>,
  );
  expect(screen.queryByRole('button')).toBe(null);
});

// The first three rows fail through the 404. The others are artifact paths without a sign-in
// address, whose text depends only on pendingArtifacts.
test.each([
  ['Couldn’t load shot', { kind: 'img', alt: 'shot', src: '/api/issues/i/artifacts/x1' }],
  ['Image unavailable', { kind: 'img', src: '/api/issues/i/artifacts/x2' }],
  ['Video unavailable', { kind: 'video', src: '/api/issues/i/artifacts/x3' }],
  ['Loading image…', { kind: 'img', src: 'artifacts/a.png', pendingArtifacts: true }],
  ['Loading video…', { kind: 'video', src: './artifacts/a.mp4', pendingArtifacts: true }],
  ['Couldn’t fetch a.png from the agent', { kind: 'img', src: '/opt/cursor/artifacts/a.png' }],
] as const)('says "%s"', async (text, props) => {
  asked.mockResolvedValue(new Response('', { status: 404 }));
  const { container } = render(<AuthMedia {...props} />);
  await act(async () => {});
  // The component writes a straight apostrophe and the table a curly one, so they are made alike
  // before comparing.
  expect(container.textContent?.replace("'", '’')).toBe(text);
});

test('a picture of the web that is gone says so', () => {
  const { container } = render(<AuthMedia kind="img" src="https://a.example/gone.png" alt="logo" />);
  fireEvent.error(screen.getByRole('img'));
  expect(container.textContent).toBe("Couldn't load logo");
  // An address that needs no sign-in goes straight to the img element, so fetch has no part in it.
  expect(asked).not.toHaveBeenCalled();
});
