import type { FolderDialog, FolderRequests, FolderView } from '../common/bridge';
import { element, icon } from './element';
import { type KeyHandler, showModal } from './modal';

const FOLDER = 'M3 7a2 2 0 0 1 2-2h4l2 3h8a2 2 0 0 1 2 2v7a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V7Z';
const NEW_FOLDER = `${FOLDER}M12 10.5v5m-2.5-2.5h5`;
const UP = 'M12 19V5m-6 6 6-6 6 6';

export type AskFolders = <K extends keyof FolderRequests>(
  channel: K,
  ...args: Parameters<FolderRequests[K]>
) => Promise<FolderView>;

/** Lets the person walk through the folders of this computer and answers the path of the one they settle on. */
export function pickFolder(ask: AskFolders, dialog: FolderDialog, start: FolderView): Promise<string | null> {
  return showModal<string | null>(null, (answer) => {
    let shown = start;

    const path = element('input', { 'aria-label': 'Folder', spellcheck: 'false', autocomplete: 'off' });
    const up = element('button', { type: 'button', class: 'icon', title: 'Up one folder', onclick: goUp }, icon(UP));
    const add = element(
      'button',
      { type: 'button', class: 'icon', title: 'New folder', onclick: () => nameFolder(newRow.hidden !== false) },
      icon(NEW_FOLDER),
    );
    const newName = element('input', {
      'aria-label': 'Name of the new folder',
      placeholder: 'Name of the new folder',
      autocomplete: 'off',
    });
    const newRow = element('div', { class: 'row' }, newName);
    const error = element('p', { class: 'error', role: 'alert' });
    const list = element('div', { class: 'list', role: 'group', 'aria-label': 'Folders' });
    const cancel = element('button', { type: 'button', onclick: () => answer(null) }, 'Cancel');
    const use = element('button', { type: 'button', class: 'primary', onclick: confirm });
    use.append(dialog.confirm);

    const rows = () => [...list.querySelectorAll('button')];

    function nameFolder(open: boolean): void {
      newRow.hidden = !open;
      newName.value = '';
      if (open) newName.focus();
    }

    /** Shows a folder and puts the focus on the one that the person came from, or on the first. */
    function show(view: FolderView, from?: string): void {
      shown = view;
      path.value = view.path;
      up.disabled = view.parent === null;
      add.disabled = use.disabled = view.isFolder === false;
      error.hidden = true;
      nameFolder(false);
      list.replaceChildren(
        ...view.folders.map((name) =>
          element(
            'button',
            { type: 'button', 'data-name': name, onclick: () => go('folder:open', view.path, name) },
            icon(FOLDER, 14),
            element('span', {}, name),
          ),
        ),
      );
      if (view.folders.length === 0) list.append(element('p', { class: 'empty' }, 'No folders in here'));
      const target = rows().find((row) => row.dataset.name === from) ?? rows()[0] ?? use;
      target.focus();
      target.scrollIntoView({ block: 'nearest' });
    }

    async function go<K extends keyof FolderRequests>(channel: K, ...args: Parameters<FolderRequests[K]>) {
      const before = shown;
      try {
        const view = await ask(channel, ...args);
        if (shown !== before) return;
        show(view, before.parent === view.path ? before.path.split(/[\\/]/).pop() : undefined);
      } catch (reason) {
        if (shown !== before) return;
        showError(reason);
      }
    }

    function showError(reason: unknown): void {
      error.textContent = reason instanceof Error ? reason.message : String(reason);
      error.hidden = false;
    }

    /** A path that was typed counts without Enter, if it leads to a folder. */
    function confirm(): void {
      if (path.value === shown.path) answer(shown.path);
      else ask('folder:open', shown.path, path.value).then((view) => answer(view.path), showError);
    }

    function goUp(): void {
      if (shown.parent !== null) void go('folder:open', shown.path, shown.parent);
    }

    /** The row that a key leads to: arrows, the ends of the list, or the first letter of a name. */
    function rowFor(key: string, current: number): HTMLButtonElement | undefined {
      const all = rows();
      if (key === 'ArrowDown') return all[current + 1];
      if (key === 'ArrowUp') return all[current - 1];
      if (key === 'Home') return all[0];
      if (key === 'End') return all.at(-1);
      if (key.length !== 1 || key === ' ') return undefined;
      const after = [...all.slice(current + 1), ...all.slice(0, current + 1)];
      return after.find((row) => row.dataset.name?.toLowerCase().startsWith(key.toLowerCase()));
    }

    const onKey: KeyHandler = (event, focused) => {
      const { key } = event;
      // The input method's own keys.
      if (event.isComposing) return false;
      if (focused === newName) {
        if (key === 'Enter' && newName.value.trim()) void go('folder:create', shown.path, newName.value.trim());
        else if (key === 'Escape') {
          nameFolder(false);
          add.focus();
        } else return false;
        return true;
      }
      if (focused === path) {
        if (key === 'Enter') void go('folder:open', shown.path, path.value);
        else if (key === 'ArrowDown') rows()[0]?.focus();
        else return false;
        return true;
      }
      if (event.ctrlKey || event.metaKey || event.altKey) return false;
      if (key === '/' || key === '~') {
        // The beginning of a path; the key itself still arrives there.
        path.select();
        return false;
      }
      const current = rows().indexOf(focused as HTMLButtonElement);
      if (key === 'Backspace' || key === 'ArrowLeft') goUp();
      else if (key === 'ArrowRight') rows()[current]?.click();
      else {
        const row = rowFor(key, current);
        row?.focus();
        return row !== undefined;
      }
      return true;
    };

    const box = element(
      'div',
      { class: 'box folders' },
      element('h2', { id: 'title' }, dialog.title),
      element('div', { class: 'row' }, up, path, add),
      newRow,
      list,
      error,
      element('div', { class: 'actions' }, cancel, use),
    );
    queueMicrotask(() => show(start));
    return { box, focus: use, onKey };
  });
}
