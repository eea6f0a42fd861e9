/** The look of the dialogs that the shell draws, from the page's own tokens, so that they follow its theme. */
export const DIALOG_STYLE = `
:host { all: initial; color-scheme: inherit; }
* { box-sizing: border-box; }
dialog {
  position: fixed; inset: 0; width: 100vw; height: 100dvh; max-width: none; max-height: none; margin: 0; padding: 24px;
  border: 0; overflow: hidden; background: var(--color-backdrop); color: var(--color-ink);
  font: 13px/20px var(--font-sans); -webkit-font-smoothing: antialiased; pointer-events: auto; cursor: default;
}
dialog[open] { display: grid; place-items: center; }
dialog::backdrop { display: none; }
.box {
  display: flex; flex-direction: column; width: min(400px, 100%); max-height: 85vh; padding: 20px;
  border: 1px solid var(--color-line); border-radius: var(--radius-xl); background: var(--color-raised);
  box-shadow: var(--shadow-dialog); animation: rise 220ms var(--ease-out) both;
}
/* Like the page's own dialogs, of which one shows another machine's folders. */
dialog:has(.folders) { place-items: start center; padding-top: 10vh; }
.folders { width: min(560px, 100%); }
.folders h2 { min-height: 28px; align-content: center; }
h2 { margin: 0; font-size: 15px; font-weight: 500; line-height: 20px; letter-spacing: -0.008em; overflow-wrap: anywhere; }
p { margin: 0; }
svg { flex: none; fill: none; stroke: currentColor; stroke-width: 1.75; stroke-linecap: round; stroke-linejoin: round; }
.message { display: flex; gap: 12px; min-height: 0; overflow: auto; }
.message > svg { margin-top: 1px; color: var(--color-warning); }
.detail { margin-top: 4px; color: var(--color-muted); white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
.actions { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
button {
  display: inline-flex; flex: none; align-items: center; justify-content: center; gap: 6px; height: 32px; padding: 0 12px;
  border: 1px solid var(--color-line); border-radius: var(--radius-md); background: var(--color-raised);
  color: var(--color-ink); box-shadow: var(--shadow-raised); font: 500 12.5px/18px var(--font-sans);
  white-space: nowrap; cursor: default; transition: background-color 120ms;
}
button:hover { background: var(--color-control); }
button:active { transform: scale(0.97); }
button:disabled, button[aria-disabled] { opacity: 0.5; pointer-events: none; }
button.primary { border-color: transparent; background: var(--color-inverse); color: var(--color-on-inverse); box-shadow: none; }
button.primary:hover { background: var(--color-inverse-hover); }
button.icon { width: 32px; padding: 0; border-color: transparent; background: none; color: var(--color-muted); box-shadow: none; }
button.icon:hover { background: var(--color-control); color: var(--color-ink); }
:focus { outline: none; }
:focus-visible { outline: 2px solid var(--color-focus); outline-offset: 2px; }
.row { display: flex; gap: 4px; margin-top: 12px; }
input {
  min-width: 0; height: 32px; flex: 1; padding: 0 10px; border: 1px solid var(--color-line); border-radius: var(--radius-md);
  background: var(--color-page); color: var(--color-ink); font: 12.5px/18px var(--font-sans); transition: border-color 120ms;
}
input:hover { border-color: var(--color-line-strong); }
input:focus { border-color: var(--color-accent); outline: none; }
input::placeholder { color: var(--color-faint); opacity: 1; }
.list {
  height: min(320px, 38vh); margin-top: 8px; padding: 4px; overflow: auto;
  border: 1px solid var(--color-line); border-radius: var(--radius-lg); background: var(--color-page);
}
.list button {
  display: flex; width: 100%; justify-content: flex-start; gap: 8px; padding: 0 8px; border: 0;
  border-radius: var(--radius-sm); background: none; box-shadow: none; color: var(--color-secondary); font-weight: 400;
}
.list button:hover, .list button:focus-visible { background: var(--color-control); color: var(--color-ink); }
.list button:focus-visible { outline-offset: -2px; }
.list button:active { transform: none; }
.list span { overflow: hidden; text-overflow: ellipsis; }
.empty { padding: 6px 8px; color: var(--color-muted); }
.error { margin-top: 8px; color: var(--color-danger-text); font-size: 12px; line-height: 18px; }
.menu {
  position: fixed; inset: auto; width: 168px; margin: 0; padding: 4px; pointer-events: auto; user-select: none;
  border: 1px solid var(--color-line); border-radius: var(--radius-lg); background: var(--color-raised);
  box-shadow: var(--shadow-pop);
}
.menu button {
  display: flex; width: 100%; height: 28px; justify-content: space-between; padding: 0 8px; border: 0;
  border-radius: var(--radius-sm); background: none; box-shadow: none; font-weight: 400; font-size: 13px; transform: none;
}
.menu button.active { background: var(--color-control); }
.menu span { color: var(--color-muted); font-size: 12px; }
[hidden] { display: none !important; }
@keyframes rise { from { opacity: 0; transform: translateY(4px); } }
@media (prefers-reduced-motion: reduce) { .box { animation: none; } }
`;
