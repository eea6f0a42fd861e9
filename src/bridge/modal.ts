import { DIALOG_STYLE } from './dialog-style';
import { element } from './element';

/** What a dialog does with a key before the browser does; true keeps the browser from it. */
export type KeyHandler = (event: KeyboardEvent, focused: Element | null) => boolean;

let open: { root: ShadowRoot; onKey: KeyHandler } | null = null;

/**
 * Keys belong to the dialog while it is open. The bridge's listener is the first of its page, so no shortcut of the
 * page sees them; what the browser itself does with them (Tab, Enter on a button, typing) goes on.
 */
export function captureDialogKeys(): void {
  for (const type of ['keydown', 'keyup', 'keypress'] as const) {
    window.addEventListener(
      type,
      (event) => {
        if (!open) return;
        event.stopImmediatePropagation();
        if (type === 'keydown' && open.onKey(event, open.root.activeElement)) event.preventDefault();
      },
      true,
    );
  }
}

/** What the open dialog shows, or null. */
export const openDialogRoot = () => open?.root ?? null;

const POINTER_EVENTS = ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'focusin', 'focusout'];

/** An element for what the shell draws in a page, with the shell's styles in a closed shadow root. */
export function createLayer(name: string): { host: HTMLElement; root: ShadowRoot } {
  const host = document.createElement(name);
  const root = host.attachShadow({ mode: 'closed' });
  const style = new CSSStyleSheet();
  style.replaceSync(DIALOG_STYLE);
  root.adoptedStyleSheets = [style];
  // A menu or dialog of the page would take these for a click beside it, and close.
  for (const type of POINTER_EVENTS) host.addEventListener(type, (event) => event.stopPropagation());
  return { host, root };
}

/**
 * Shows a box above everything in the page, out of reach for its scripts and styles, until it is answered. Escape
 * answers with `cancelled`.
 */
export async function showModal<Result>(
  cancelled: Result,
  build: (answer: (result: Result) => void) => { box: HTMLElement; focus: HTMLElement; onKey?: KeyHandler },
): Promise<Result> {
  const { host, root } = createLayer('nuvra-dialog');

  const result = await new Promise<Result>((answer) => {
    const { box, focus, onKey } = build(answer);
    const dialog = element('dialog', { 'aria-labelledby': 'title' }, box);
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault();
      answer(cancelled);
    });
    root.append(dialog);
    document.documentElement.append(host);
    dialog.showModal();
    focus.focus();
    open = { root, onKey: onKey ?? (() => false) };
  });
  open = null;
  root.querySelector('dialog')?.close();
  host.remove();
  return result;
}
