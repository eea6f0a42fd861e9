import { rename, rm, writeFile } from 'node:fs/promises';
import type { UnsentText } from '../common/desktop';
import type { UserFiles } from './user-files';

const FILE = 'unsent.json';
/** By then the browser has long stored them. */
const KEPT_MS = 60_000;
/** A text is written whole, so not with each letter. */
const PAUSE_MS = 500;

const isUnsentText = (value: unknown): value is UnsentText =>
  Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'string');

export type UnsentTexts = ReturnType<typeof createUnsentTexts>;

/**
 * What people have written in the last minute. The browser needs a second or two until that is on the disk, and may be
 * killed before; the next one then finds it here. The file is for when this process is killed as well.
 */
export function createUnsentTexts(files: UserFiles) {
  /** `from` is the window that they were written in; none for those of a former start. */
  const held = new Map<string, { text: string; at: number; from?: string }>();
  let writing = Promise.resolve();
  let timer: NodeJS.Timeout | undefined;
  let due = Number.POSITIVE_INFINITY;

  const saved = files.readJson(FILE);
  if (Array.isArray(saved)) {
    for (const [place, text] of saved.filter(isUnsentText)) held.set(place, { text, at: Date.now() });
    if (held.size > 0) storeIn(KEPT_MS);
  }

  async function write(): Promise<void> {
    const path = files.settingsPath(FILE);
    try {
      if (held.size === 0) return await rm(path, { force: true });
      await writeFile(`${path}.tmp`, JSON.stringify([...held].map(([place, { text }]): UnsentText => [place, text])), {
        mode: 0o600,
      });
      await rename(`${path}.tmp`, path);
    } catch (error) {
      console.error('[unsent] what is being written could not be saved', error);
    }
  }

  function storeIn(ms: number): void {
    if (Date.now() + ms >= due) return;
    due = Date.now() + ms;
    clearTimeout(timer);
    timer = setTimeout(store, ms);
    timer.unref();
  }

  function store(): Promise<void> {
    clearTimeout(timer);
    due = Number.POSITIVE_INFINITY;
    // The texts of a former start wait for the first page, however slow the browser is.
    for (const [place, { at, from }] of held) if (from && at <= Date.now() - KEPT_MS) held.delete(place);
    if (held.size > 0) storeIn(KEPT_MS);
    writing = writing.then(write);
    return writing;
  }

  return {
    keep(from: string, place: unknown, text: unknown): void {
      const unsent = [place, text];
      if (!isUnsentText(unsent)) return;
      held.set(unsent[0], { text: unsent[1], at: Date.now(), from });
      storeIn(PAUSE_MS);
    },
    /**
     * For a page that starts: what the one before it in that window has left, and those of windows that are gone. The other
     * `open` ones still have theirs.
     */
    leftIn(window: string, open: readonly string[]): UnsentText[] {
      return [...held].flatMap(([place, entry]): UnsentText[] => {
        if (!entry.from || !open.includes(entry.from)) entry.from = window;
        return entry.from === window ? [[place, entry.text]] : [];
      });
    },
    /** Done once it is in the file. */
    store,
  };
}
