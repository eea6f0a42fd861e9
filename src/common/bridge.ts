/**
 * What the shell and the bridge script in a page say to each other: JSON texts over the page's one private connection.
 * The host's own channels stand in desktop.ts; they travel inside these messages.
 */
import type { FindOptions, FindResult, LaunchConfig } from './desktop';

/** What the bridge script is started with. */
export interface BridgeSetup {
  /** The global name under which the connection waits; unguessable and new for each window. */
  connection: string;
  /** The origin of our pages. Nothing is published anywhere else. */
  origin: string;
  platform: string;
  title: string;
  launch: LaunchConfig;
}

export interface MessageBox {
  kind: 'info' | 'warning';
  message: string;
  detail?: string;
  /** The first stands out. The last, which leaves all as it is, has the focus and is the answer to Escape. */
  buttons: string[];
}

export interface FolderDialog {
  title: string;
  confirm: string;
}

/** A folder as the folder dialog shows it: its path, the folder around it and the names of the folders inside. */
export interface FolderView {
  path: string;
  parent: string | null;
  folders: string[];
  /** False for the list of a computer's drives, which can't be chosen itself. */
  isFolder?: boolean;
}

/** What the shell has the bridge script do in its page. */
export interface PageTasks {
  find: (text: string, options: FindOptions) => FindResult;
  'stop-find': () => void;
  'show-message': (box: MessageBox) => Promise<number>;
  'pick-folder': (dialog: FolderDialog, start: FolderView) => Promise<string | null>;
}

export type PageTaskName = keyof PageTasks;
export type PageTaskResult<K extends PageTaskName> = Awaited<ReturnType<PageTasks[K]>>;

/** What the folder dialog asks of the shell. The page's own scripts can't reach these. */
export interface FolderRequests {
  /** A path typed by a person, or the name of a folder inside the one shown. */
  'folder:open': (from: string, path: string) => FolderView;
  'folder:create': (parent: string, name: string) => FolderView;
}

interface Outcome {
  id: number;
  value?: unknown;
  /** Set when it failed: the sentence that says why. */
  error?: string;
}

export type FromPage =
  | { type: 'request'; id: number; channel: string; args: unknown[] }
  | { type: 'message'; channel: string; args: unknown[] }
  | ({ type: 'task-done' } & Outcome)
  /** The window got or lost the focus, or was moved, resized, hidden or shown. */
  | { type: 'window'; focused?: boolean; moved?: boolean }
  /** A link or a script of the page leads out of the application. */
  | { type: 'leave'; url: string }
  /** Pages may not call the browser's own paste, and read only a part of what the clipboard holds. */
  | { type: 'paste' };

export type ToPage =
  | ({ type: 'answer' } & Outcome)
  | { type: 'push'; channel: string; payload?: unknown }
  | { type: 'task'; id: number; name: PageTaskName; args: unknown[] };
