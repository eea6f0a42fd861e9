import { homedir } from 'node:os';
import type { FolderDialog, FolderView, MessageBox } from '../../common/bridge';
import { createFolder, openFolder } from './folders';
import type { ChromiumWindow } from './window';

/** The system's dialogs, drawn in a window of ours. `findWindow` opens one when none is there. */
export function createDialogs(findWindow: () => ChromiumWindow | null) {
  let last: Promise<unknown> = Promise.resolve();
  /** The window whose person walks through the folders. No other page may look at them. */
  let browsing: ChromiumWindow | null = null;
  let lastFolder = homedir();

  /** One dialog at a time; a window that closes cancels its own. */
  function show<Result>(cancelled: Result, ask: (window: ChromiumWindow) => Promise<Result>): Promise<Result> {
    const answer = last.then(async () => {
      const window = findWindow();
      if (!window) return cancelled;
      if (!window.focused) window.focus();
      return ask(window).catch(() => cancelled);
    });
    last = answer;
    return answer;
  }

  return {
    showMessage: (box: MessageBox) => show(box.buttons.length - 1, (window) => window.run('show-message', box)),

    pickFolder: (dialog: FolderDialog) =>
      show<string | null>(null, async (window) => {
        const start = await openFolder(lastFolder, '').catch(() => openFolder(homedir(), ''));
        browsing = window;
        try {
          const path = await window.run('pick-folder', dialog, start);
          if (path !== null) lastFolder = path;
          return path;
        } finally {
          browsing = null;
        }
      }),

    /** A request of the folder dialog, or null when it is none. */
    folderRequest(from: ChromiumWindow, channel: string, args: unknown[]): Promise<FolderView> | null {
      if (from !== browsing) return null;
      const [folder = '', name = ''] = args.map(String);
      if (channel === 'folder:open') return openFolder(folder, name);
      if (channel === 'folder:create') return createFolder(folder, name);
      return null;
    },
  };
}
