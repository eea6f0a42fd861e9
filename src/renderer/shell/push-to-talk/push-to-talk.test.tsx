// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installDesktop } from '../../testing/desktop';

/** The connection of the latest dictation. */
let connection: { handlers: Map<string, (payload?: object) => void>; sent: string[]; connected: boolean } | null;
// Stands in for the server connection: it keeps the handlers that the client registers and the
// names that it emits, so that a test can play the server's part.
vi.mock('socket.io-client', () => ({
  io() {
    const handlers = new Map();
    const sent: string[] = [];
    const socket = { handlers, sent, connected: false };
    connection = socket;
    // `Object.assign` returns the same object, so a test that sets `connection.connected` changes
    // the socket that the client holds.
    return Object.assign(socket, {
      on: handlers.set.bind(handlers),
      off: () => handlers.clear(),
      emit: (name: string) => sent.push(name),
      disconnect() {},
    });
  },
}));

/**
 * Goes up with each microphone that is opened and down when its track is stopped; above 0 means
 * one is still held.
 */
let openMicrophones = 0;
/**
 * `connect` gives back another node, so that calls can be chained.
 */
const audioNode = () => ({ connect: audioNode, disconnect() {}, gain: {} });
vi.stubGlobal(
  'AudioContext',
  class {
    createMediaStreamSource = audioNode;
    createScriptProcessor = audioNode;
    createGain = audioNode;
    close() {}
  },
);
Object.assign(navigator, {
  mediaDevices: {
    async getUserMedia() {
      openMicrophones++;
      return { getTracks: () => [{ stop: () => openMicrophones-- }] };
    },
  },
});

installDesktop();
/**
 * Imported here and not at the top, because static imports would run before the globals above are
 * in place.
 */
const { useLayer } = await import('../../lib/layers');
const { PushToTalkHost } = await import('./push-to-talk-host');
(await import('../../api/token')).setTokenGetter(async () => 'token');

const closeDialog = vi.fn();
/**
 * The dialog has a layer of its own, which shows whether Escape got past the dictation. The
 * `output` repeats React's state, so the tests see that a change reached `onChange` and not just
 * the DOM.
 */
function Dialog({ type }: { type: string }) {
  const [text, setText] = useState('Please do this now');
  useLayer(true, closeDialog);
  return (
    <>
      <input data-testid="field" type={type} value={text} onChange={(event) => setText(event.target.value)} />
      <output data-testid="state">{text}</output>
      <button type="button">Elsewhere</button>
      <PushToTalkHost />
    </>
  );
}

let field: HTMLInputElement;
/** With "this" selected. */
function open(type = 'text') {
  render(<Dialog type={type} />);
  field = screen.getByTestId('field');
  field.focus();
  // "Please do " has 10 characters, so 10 to 14 covers "this".
  field.setSelectionRange(10, 14);
}
const text = () => screen.getByTestId('state').textContent;
/**
 * The async variant also lets promises settle between timers, which the start of a dictation
 * needs.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = (init = {}) => fireEvent.keyDown(field, { key: 'Alt', code: 'AltLeft', ...init });
const release = () => fireEvent.keyUp(field, { key: 'Alt', code: 'AltLeft' });
const receive = (name: string, payload?: object) => act(() => connection!.handlers.get(name)?.(payload));
/**
 * Brings a dictation up to its connection: 180 ms is just the time that Alt must be held, and the
 * server's "connect" is then played by hand.
 */
async function listen() {
  open();
  press();
  await pass(180);
  connection!.connected = true;
  receive('connect');
}

beforeEach(() => {
  connection = null;
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  // Checked after the unmount, so a dictation that is still running in a test must give its
  // microphone back through `dispose`.
  expect(openMicrophones).toBe(0);
});

// Each row is stopped at a different place: a tap and a shortcut clear the hold timer, both forms
// of AltGr fail `isPushToTalkKey`, a moved focus is noticed when the timer fires, and a password
// field is refused by its type.
test.each<[string, string, () => unknown]>([
  ['a tap', 'text', () => press() && release()],
  ['a shortcut', 'text', () => press() && press({ key: 'ArrowLeft', code: 'ArrowLeft' })],
  ['AltGr', 'text', () => press({ key: 'AltGraph', code: 'AltRight' })],
  ['AltGr as Ctrl and Alt', 'text', () => press({ ctrlKey: true })],
  ['a focus that moves on', 'text', () => press() && screen.getByText('Elsewhere').focus()],
  ['a password field', 'password', press],
])('nothing starts for %s', async (_, type, keys) => {
  open(type);
  keys();
  await pass(1000);
  expect(connection).toBe(null);
});

test('speech replaces the selection; Escape takes it back and leaves the dialog open', async () => {
  await listen();
  screen.getByText('Listening · release Alt');
  // A blank result holds no words, so the selected text must neither be replaced nor lose its
  // selection.
  receive('dictation-final', { text: ' ' });
  expect([text(), field.selectionStart, field.selectionEnd]).toEqual(['Please do this now', 10, 14]);
  // The final text takes the place of the partial one before it, while the next partial is added
  // after it.
  receive('dictation-partial', { text: 'the rest' });
  receive('dictation-final', { text: 'the test' });
  receive('dictation-partial', { text: 'twice' });
  expect(text()).toBe('Please do the test twice now');
  press({ key: 'Escape', code: 'Escape' });
  expect(text()).toBe('Please do this now');
  expect(closeDialog).not.toHaveBeenCalled();
  expect(connection!.sent).toEqual(['dictation-start', 'dictation-abort']);
});

test('late words are waited for, and neither undo typing, bring back what was sent nor take the focus', async () => {
  await listen();
  receive('dictation-final', { text: 'one' });
  release();
  receive('dictation-finishing');
  expect(openMicrophones).toBe(0);
  await pass(3000);
  screen.getByText('Finishing…');
  // The typed text differs from what dictation left, so "one" counts as settled and only "two"
  // goes in, at the caret behind "and".
  fireEvent.change(field, { target: { value: 'Please do one now, and' } });
  receive('dictation-final', { text: 'two' });
  expect(text()).toBe('Please do one now, and two');
  // Emptied as if it had been sent: "one" and "two" are both settled now, and "three" stands
  // alone, written without focusing the field.
  fireEvent.change(field, { target: { value: '' } });
  screen.getByText('Elsewhere').focus();
  receive('dictation-final', { text: 'three' });
  expect([text(), document.activeElement?.textContent]).toEqual(['three', 'Elsewhere']);

  await pass(7000);
  expect(screen.getByRole('alert').textContent).toBe('The last words could not be recognised in time.');
  // The hint goes 4000 ms after it was shown, which has surely passed by then.
  await pass(4000);
  expect([text(), screen.queryByRole('alert')]).toEqual(['three', null]);
});

test('a focus that moves on while Alt is held ends nothing; leaving the window does', async () => {
  await listen();
  // The blur of a single field doesn't bubble to the window, and the window's listener isn't a
  // capturing one, so the dictation goes on.
  screen.getByText('Elsewhere').focus();
  receive('dictation-final', { text: 'the rest' });
  expect([text(), connection!.sent]).toEqual(['Please do the rest now', ['dictation-start']]);
  fireEvent.blur(window);
  expect(connection!.sent).toEqual(['dictation-start', 'dictation-stop']);
  await pass(800);
});

test('a stop that the server never answers ends after 800 ms', async () => {
  await listen();
  release();
  await pass(800);
  expect(connection!.sent).toEqual(['dictation-start', 'dictation-stop', 'dictation-abort']);
});

test('a window that loses the focus before the connection is up lets the microphone go', async () => {
  open();
  press();
  await pass(180);
  expect(openMicrophones).toBe(1);
  // No "connect" has been played, so there is no started dictation to finish; the stop becomes an
  // abort at once.
  fireEvent.blur(window);
  expect([openMicrophones, connection!.sent]).toEqual([0, ['dictation-abort']]);
});

test.each([
  ['@', 'KeyL'],
  ['ArrowLeft', 'ArrowLeft'],
])('%s with Alt ends it silently and keeps what was spoken', async (key, code) => {
  await listen();
  receive('dictation-started');
  expect(screen.getByText(/Listening/)).toBeTruthy();
  press({ key, code, altKey: true });
  expect(screen.queryByText(/Listening/)).toBe(null);
  expect(screen.queryByRole('alert')).toBe(null);
  // The dictation's target is already gone, so letting go of Alt has nothing left to stop.
  release();
  expect(text()).toBe('Please do this now');
});
